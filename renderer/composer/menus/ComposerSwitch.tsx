/** The image of a switch. The row around it handles clicks and describes the state to screen readers. */
export function ComposerSwitch({ checked, readOnly = false }: { checked: boolean; readOnly?: boolean }) {
  const motion = readOnly ? '' : 'transition-[background-color,translate]'
  return (
    <span
      aria-hidden
      className={`flex h-4 w-7 shrink-0 rounded-full p-0.5 ${checked ? 'bg-success' : 'bg-foreground/20'} ${readOnly ? 'opacity-50' : ''} ${motion}`}
    >
      <span
        className={`size-3 rounded-full bg-white ${checked ? 'translate-x-3 rtl:-translate-x-3' : ''} ${motion}`}
      />
    </span>
  )
}
