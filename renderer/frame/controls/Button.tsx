import { Button as KitButton, type ButtonProps } from '@heroui/react/button'

export type { ButtonProps }

/** The button of every screen. While pending it keeps its size and shows a spinner in place of its content. */
export function Button(props: ButtonProps) {
  return <KitButton {...props} />
}
