import { toast } from '../../frame/toast/toast.ts'

let shown = ''

export function showPhotoProblem(text: string): void {
  shown = toast.danger(text)
}

/** It stays until it is closed, and would lie over the way to another photo. */
export const closePhotoProblem = (): void => toast.close(shown)
