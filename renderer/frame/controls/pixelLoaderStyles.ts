/*
 * Turns the opacity steps of each pattern and cell into CSS and keeps the result in a single
 * `style` element in the page's head. `ensurePixelLoaderStyles` fills that element from
 * `pixelLoaderRules`, which joins the output of `cellRules`. Loaders pick their animation through
 * `data-pattern` and class names, so those must match the selectors here.
 */
import { cellOpacities, PIXEL_CELLS, PIXEL_PATTERN_NAMES, type PixelPattern } from './pixelPatterns.ts'

const STYLE_ID = 'quorvane-pixel-loader-styles'
/**
 * Change this whenever the generated rules change. Otherwise an element already in the page with
 * the same version keeps its old rules.
 */
const STYLE_VERSION = 'pure-css-v4'

/**
 * Adds the CSS rules of all patterns to the page once. Loaders then animate without timers or re-renders,
 * however many there are.
 */
export function ensurePixelLoaderStyles(): void {
  const existing = document.getElementById(STYLE_ID)
  if (existing instanceof HTMLStyleElement && existing.dataset.version === STYLE_VERSION) return
  const style = existing instanceof HTMLStyleElement ? existing : document.createElement('style')
  style.id = STYLE_ID
  style.dataset.version = STYLE_VERSION
  style.textContent = pixelLoaderRules()
  if (!style.isConnected) document.head.append(style)
}

export function pixelLoaderRules(): string {
  const rules = PIXEL_PATTERN_NAMES.flatMap((pattern) => PIXEL_CELLS.map((cell) => cellRules(pattern, cell)))
  // Has to end with the cell class, because the reduced-motion rule below appends `--4` to it to
  // keep that cell fully visible.
  const animated = '.quorvane-pixel-loader--animated .quorvane-pixel-loader__cell'
  return `${rules.join('\n')}
@media (prefers-reduced-motion: reduce) {
${animated} { animation: none !important; transition: none !important; opacity: 0.45 !important; }
${animated}--4 { opacity: 1 !important; }
}`
}

function cellRules(pattern: PixelPattern, cell: number): string {
  const loader = `.quorvane-pixel-loader[data-pattern="${pattern}"]`
  const selector = `.quorvane-pixel-loader__cell--${cell}`
  const opacities = cellOpacities(pattern, cell)
  // An empty list falls back to 0 and, since `every` is true for it, gives a fixed rule.
  const [first = 0] = opacities
  // A cell that stays at 0 or 1 needs no animation. One that stays at another value, such as 0.45,
  // still gets keyframes, because the resting rule below can only be 0 or 1.
  if (opacities.every((opacity) => opacity === first) && (first === 0 || first === 1)) {
    return `${loader} ${selector} { opacity: ${first}; }`
  }
  const name = `quorvane-pixel-anim-${pattern}-${cell}`
  // Step 1 of 3 starts at 33.33%.
  const frames = opacities.map(
    (opacity, step) => `${((step / opacities.length) * 100).toFixed(2)}% { opacity: ${opacity}; }`,
  )
  return `@keyframes ${name} { ${frames.join(' ')} 100% { opacity: ${first}; } }
${loader} ${selector} { opacity: ${first === 1 ? 1 : 0}; }
${loader}.quorvane-pixel-loader--animated ${selector} { animation: ${name} var(--pixel-loader-duration, 1000ms) linear var(--pixel-loader-delay, 0s) infinite; }`
}
