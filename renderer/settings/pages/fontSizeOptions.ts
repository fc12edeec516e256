/**
 * Lists the pixel sizes from 8 to 20 with string IDs.
 */
export const FONT_SIZE_OPTIONS = Array.from({ length: 13 }, (_, step) => ({
  id: String(8 + step),
  label: `${8 + step} px`,
}))
