import Copy from 'lucide-react/icons/copy'
import { Button } from '../controls/Button.tsx'
import { Tooltip } from '../controls/Tooltip.tsx'
import type { ToastAction } from './toast.ts'

/** A toast's action: a button across its width, or a small icon in its corner for copying. */
export function ToastActionButton({ children, isCopy, className = '', ...action }: ToastAction) {
  if (!isCopy) {
    return (
      <Button size="sm" variant="ghost" fullWidth {...action} className={`xv-toast__action ${className}`}>
        {children}
      </Button>
    )
  }
  const label = typeof children === 'string' ? children : undefined
  return (
    <Tooltip content={children}>
      <Button
        {...action}
        isIconOnly
        size="sm"
        variant="ghost"
        aria-label={label}
        className={`xv-toast__copy ${className}`}
      >
        <Copy />
      </Button>
    </Tooltip>
  )
}
