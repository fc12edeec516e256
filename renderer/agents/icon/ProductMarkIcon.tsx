/** The app's own logo. Represents crews. */
export function ProductMarkIcon({ className = 'size-4' }: { className?: string }) {
  // A passed `className` replaces the default size, so it must set one itself. The ring takes the
  // colour of the surrounding text.
  return (
    <svg aria-hidden focusable="false" viewBox="104 104 320 320" className={`shrink-0 ${className}`}>
      <g fill="none" strokeLinecap="round" strokeWidth="40">
        <path stroke="currentColor" d="M334 334A110 110 0 1 1 366 256" />
        <path stroke="var(--accent)" d="M282 282l100 100" />
      </g>
    </svg>
  )
}
