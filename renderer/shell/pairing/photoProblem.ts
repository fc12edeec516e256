import { toast } from '../../frame/toast/toast.ts'

let shown = ''

export function showPhotoProblem(text: string): void {
  shown = toast.danger(text)
}

/** The message stays until it is closed, and would cover the buttons for another photo. */
export const closePhotoProblem = (): void => toast.close(shown)
