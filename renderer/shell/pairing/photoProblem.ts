import { toast } from '../../frame/toast/toast.ts'

let shown = ''

export function showPhotoProblem(text: string): void {
  shown = toast.danger(text)
}

/**
 * Closes the message about a photo without a readable pairing code. It would stay open, and cover the buttons
 * for another photo.
 */
export const closePhotoProblem = (): void => toast.close(shown)
