import { FolderGit2 } from 'lucide-react'

/** Stands for a code forge, whichever it is. */
export function ForgeIcon({ className = 'size-4' }: { className?: string }) {
  return <FolderGit2 aria-hidden className={`shrink-0 ${className}`} />
}
