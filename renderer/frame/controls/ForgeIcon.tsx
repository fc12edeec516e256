import { FolderGit2 } from 'lucide-react'

/** One icon for all services that host git repositories. */
export function ForgeIcon({ className = 'size-4' }: { className?: string }) {
  return <FolderGit2 aria-hidden className={`shrink-0 ${className}`} />
}
