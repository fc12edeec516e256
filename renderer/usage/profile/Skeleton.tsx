/** A placeholder with the size of a figure that is still loading. */
export function Skeleton({ className }: { className: string }) {
  return <span aria-hidden className={`profile-skeleton ${className}`} />
}
