/** Whether each word of what was typed stands in the text, in any order: "gpt 5" finds "GPT-5". */
export function matchesWords(query: string, text: string): boolean {
  const searched = text.toLowerCase()
  return query
    .trim()
    .toLowerCase()
    .split(/\s+/)
    .every((word) => searched.includes(word))
}
