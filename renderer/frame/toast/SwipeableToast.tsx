import { Toast, toastQueue } from '@heroui/react/toast'
import { type ComponentProps, useEffect, useRef } from 'react'
import { attachToastSwipe } from './toastSwipe.ts'

/** The component library's toast, which touch users can also swipe away. */
export function SwipeableToast(props: ComponentProps<typeof Toast>) {
  const element = useRef<HTMLDivElement>(null)
  const { key } = props.toast
  useEffect(
    () => (element.current ? attachToastSwipe(element.current, () => toastQueue.close(key)) : undefined),
    [key],
  )
  return <Toast ref={element} {...props} />
}
