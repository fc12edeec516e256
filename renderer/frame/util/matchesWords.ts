/** Whether the text contains each word of the query, in any order: "gpt 5" finds "GPT-5". */
export function matchesWords(query: string, text: string): boolean {
  const searched = text.toLowerCase()
  return query
    .trim()
    .toLowerCase()
    .split(/\s+/)
    .every((word) => searched.includes(word))
}
