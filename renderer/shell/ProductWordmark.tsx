/**
 * Draws the product name as one image, so that screen readers read it whole.
 */
export function ProductWordmark({ className = '' }: { className?: string }) {
  return (
    <span role="img" aria-label="Quorvane" className={`font-semibold tracking-tight ${className}`}>
      <b>Quor</b>
      <span className="text-accent">.</span>vane
    </span>
  )
}
