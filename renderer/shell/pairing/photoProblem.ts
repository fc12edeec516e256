import { toast } from '../../frame/toast/toast.ts'

let shown = ''

export function showPhotoProblem(text: string): void {
  shown = toast.danger(text)
}

/**
 * Closes the message that a photo contains no readable pairing code. Otherwise, the message would stay open,
 * and cover the buttons for another photo.
 */
export const closePhotoProblem = (): void => toast.close(shown)
