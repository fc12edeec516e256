/** Start of the first prompt in a conversation about a pull request. The user's question is at the end. */
export const PR_QUESTION_OPENING = 'Help me understand pull request #'
