import { Button as KitButton, type ButtonProps } from '@heroui/react/button'

export type { ButtonProps }

/** The app's standard button. While pending, it keeps its size and shows a spinner instead of its content. */
export function Button(props: ButtonProps) {
  return <KitButton {...props} />
}
