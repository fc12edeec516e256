/** How the first prompt of a conversation about a pull request begins. What the user asked stands at its end. */
export const PR_QUESTION_OPENING = 'Help me understand pull request #'
