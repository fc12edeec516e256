/** Stands where a figure will be, in its size. */
export function Skeleton({ className }: { className: string }) {
  return <span aria-hidden className={`profile-skeleton ${className}`} />
}
