import { Toast, toastQueue, type ToastContentValue } from '@heroui/react/toast'
import { useEffect, useLayoutEffect, useState } from 'react'
import { attachToastQueue } from './toast.ts'
import { ToastView } from './ToastView.tsx'
import { keepClearOfControls } from './keepClearOfControls.ts'

const MOST_VISIBLE = 5
const WIDTH = 'min(32rem, calc(100vw - 2rem))'

/** Shows all toasts of the window. `AppProvider` renders the only one. */
export function ToastRegion() {
  useEffect(() => {
    // The cast is safe: the component library's queue doesn't use the content, and returns it unchanged to
    // `ToastView`.
    attachToastQueue({
      add: ({ content, ...options }) => toastQueue.add(content as ToastContentValue, options),
      close: (key) => toastQueue.close(key),
    })
  }, [])
  // Not a ref callback: the component library would call it, but ignore the cleanup function that it returns.
  const [region, setRegion] = useState<HTMLElement | null>(null)
  useLayoutEffect(() => keepClearOfControls(region), [region])
  return (
    <Toast.Provider
      ref={setRegion}
      queue={toastQueue}
      placement="bottom end"
      maxVisibleToasts={MOST_VISIBLE}
      width={WIDTH}
      hotkey={[]}
      className="xv-toast-region"
    >
      {({ toast }) => <ToastView toast={toast} />}
    </Toast.Provider>
  )
}
