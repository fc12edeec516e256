/*
 * Turns JSON source into an interactive view with inputs, charts and other blocks, or shows the
 * source with a reason when that isn't possible. `NativeVisual` decides between the two and
 * parses. `NativeVisualView` then combines the spec with the stored entry of this visual, which
 * holds the input values, the zoom and the state of the blocks. Controls write to that entry
 * through `change`, and the next render derives everything from it again. The card and the full
 * screen view share the entry and the toolbar.
 */
import { ChartColumn, MoveHorizontal, RotateCcw, ZoomIn, ZoomOut } from 'lucide-react'
import { useMemo, useState } from 'react'
import { Button } from '../../../frame/controls/Button.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { t } from '../../../frame/text/t.ts'
import { CopyButton } from '../../markdown/CopyButton.tsx'
import { FullScreenVisual } from '../FullScreenVisual.tsx'
import {
  ExpandButton,
  SourceToggle,
  VisualCard,
  VisualSource,
  VisualStatus,
  type VisualProps,
} from '../VisualCard.tsx'
import { clampNativeVisualInput } from '../visualViewState.ts'
import { snapToInputGrid } from './formulas.ts'
import { AUTO_COLUMNS, NativeVisualBlocks } from './NativeVisualBlocks.tsx'
import { NativeVisualInput } from './NativeVisualInput.tsx'
import { parseNativeVisualSpec, type NativeVisualSpec } from './nativeVisualSpec.ts'
import { useNativeVisualState, type VisualPlace } from './useNativeVisualState.ts'

/**
 * In percent. From 100, the buttons reach 75 at the lower end and 200 at the upper end, where they
 * are disabled.
 */
const ZOOM = { min: 75, max: 200, step: 25 }

/** A small interactive document that an agent describes in JSON. Runs none of the agent's code. */
export function NativeVisual(props: VisualProps & VisualPlace) {
  const { source, title, version, complete, isStreaming, limited } = props
  const label = title || t('View')
  // Source that is still streaming changes all the time and is rarely valid JSON, so parsing waits
  // until it is finished.
  const isReadable = complete && !isStreaming && !limited
  const parsed = useMemo(
    () =>
      isReadable && (version === 1 || version === 2) ? parseNativeVisualSpec(source, version) : undefined,
    [isReadable, source, version],
  )
  // The key discards the local state, such as an open source view, when the source changes.
  if (parsed?.ok)
    return <NativeVisualView key={source} place={props} source={source} label={label} spec={parsed.spec} />
  return (
    <VisualCard
      data-quorvane-native-source="true"
      icon={ChartColumn}
      title={label}
      actions={<CopyButton text={source} label={t('Copy source')} />}
    >
      <VisualStatus>{whyNotShown(props, parsed?.reason)}</VisualStatus>
      <VisualSource text={source} lang="json" />
    </VisualCard>
  )
}

/**
 * The order matters, because several reasons can hold at once and the first one is shown.
 * Unfinished source that is still streaming counts as being built, not as incomplete.
 */
function whyNotShown(
  { isStreaming, complete, limited }: VisualProps,
  reason?: 'too-large' | 'invalid',
): string {
  if (isStreaming) return t('Building the view…')
  if (!complete) return t('The view is incomplete.')
  if (limited) return t('This view is limited.')
  // At this point the source was readable, so a missing reason means that it wasn't parsed,
  // because its version is neither 1 nor 2.
  if (!reason) return t('This view needs a newer version of Quorvane.')
  return reason === 'too-large' ? t('The view is too large to show.') : t("The view can't be shown.")
}

function NativeVisualView({
  place,
  source,
  label,
  spec,
}: {
  place: VisualPlace
  source: string
  label: string
  spec: NativeVisualSpec
}) {
  const [entry, change] = useNativeVisualState(place, source)
  const [showsSource, setShowsSource] = useState(false)
  const [isExpanded, setExpanded] = useState(false)
  // The entry stores only a number, so fitting the width and a chosen zoom of 100 look the same
  // there. After a remount, 100 counts as fitting.
  const [fitsWidth, setFitsWidth] = useState(entry.zoom === 100)
  const stored = new Map(entry.inputs)
  // Starts from the inputs in the spec, so stored values for unknown ids are dropped. An input
  // without a stored value passes undefined, and `clampNativeVisualInput` settles what it gets.
  // Resetting works the same way, by storing an empty list.
  const inputs = new Map(
    spec.inputs.map((input) => [input.id, clampNativeVisualInput(input, stored.get(input.id))]),
  )
  const accent = spec.accent ?? 'app'

  function setInput(input: NativeVisualSpec['inputs'][number], value: number): void {
    // Ignores NaN and infinite numbers, so the last usable value stays. The map is copied before
    // the change, because the current render still uses the original. The values of the other
    // inputs are stored along with the new one.
    if (Number.isFinite(value))
      change({ inputs: [...new Map(inputs).set(input.id, snapToInputGrid(input, value))] })
  }
  function setZoom(zoom: number | 'fit'): void {
    setFitsWidth(zoom === 'fit')
    change({ zoom: zoom === 'fit' ? 100 : zoom })
  }

  // Kept apart from `actions`, because full screen shows these controls without the button that
  // opens it. The zoom controls are left out where the browser doesn't support the CSS property.
  const toolbar = (
    <>
      <SourceToggle showsSource={showsSource} onChange={setShowsSource} />
      {!showsSource && CSS.supports('zoom', '1.25') && (
        <ZoomControls zoom={entry.zoom} fitsWidth={fitsWidth} onChange={setZoom} />
      )}
      {!showsSource && spec.inputs.length > 0 && (
        <IconButton size="sm" label={t('Reset inputs')} onPress={() => change({ inputs: [] })}>
          <RotateCcw className="size-3.5" />
        </IconButton>
      )}
      <CopyButton text={source} label={t('Copy source')} />
    </>
  )
  // Used in the card and, while expanded, in full screen as well. These are two instances: they
  // share the stored entry, but local state such as a hovered point is separate. The group takes
  // the focus only at a chosen zoom, when it may need scrolling with the keyboard.
  const view = (
    <div
      role="group"
      aria-label={label}
      data-visual-accent={accent}
      tabIndex={fitsWidth ? undefined : 0}
      className="shrink-0 overflow-x-auto -outline-offset-2"
    >
      <div
        data-native-visual-zoom={fitsWidth ? 'fit' : entry.zoom}
        className="quorvane-native-visual mx-auto flex max-w-5xl flex-col gap-5 p-4"
        style={{ zoom: entry.zoom / 100 }}
      >
        {spec.description && <p className="wrap-anywhere text-muted">{spec.description}</p>}
        {spec.inputs.length > 0 && (
          <div className={`grid gap-x-8 gap-y-3 ${AUTO_COLUMNS}`}>
            {spec.inputs.map((input) => (
              <NativeVisualInput
                key={input.id}
                input={input}
                value={inputs.get(input.id)!}
                onChange={(value) => setInput(input, value)}
              />
            ))}
          </div>
        )}
        <NativeVisualBlocks spec={spec} title={label} inputs={inputs} entry={entry} onChange={change} />
      </div>
    </div>
  )
  const actions = (
    <>
      {toolbar}
      <ExpandButton onPress={() => setExpanded(true)} />
    </>
  )
  return (
    <VisualCard
      data-quorvane-native-visual="true"
      data-visual-accent={accent}
      icon={ChartColumn}
      title={label}
      actions={actions}
    >
      {showsSource ? <VisualSource text={source} lang="json" /> : view}
      {isExpanded && (
        <FullScreenVisual title={label} actions={toolbar} onClose={() => setExpanded(false)}>
          {showsSource ? <VisualSource text={source} lang="json" isBounded={false} /> : view}
        </FullScreenVisual>
      )}
    </VisualCard>
  )
}

function ZoomControls({
  zoom,
  fitsWidth,
  onChange,
}: {
  zoom: number
  fitsWidth: boolean
  onChange: (zoom: number | 'fit') => void
}) {
  // Distinguishes two cases with the same zoom: after zooming out from 125 the level reads 100%,
  // and after pressing it, Fit. While fitting, the zoom is stored as 100, so zooming in leads to
  // 125.
  const level = fitsWidth ? t('Fit') : `${zoom}%`
  return (
    <>
      <IconButton
        size="sm"
        label={t('Zoom out')}
        isDisabled={zoom <= ZOOM.min}
        onPress={() => onChange(zoom - ZOOM.step)}
      >
        <ZoomOut className="size-3.5" />
      </IconButton>
      <Button
        size="sm"
        variant="ghost"
        aria-label={t('Zoom: {level}', { level })}
        className="min-w-10 px-1 text-muted tabular-nums"
        onPress={() => onChange('fit')}
      >
        {level}
      </Button>
      <IconButton
        size="sm"
        label={t('Zoom in')}
        isDisabled={zoom >= ZOOM.max}
        onPress={() => onChange(zoom + ZOOM.step)}
      >
        <ZoomIn className="size-3.5" />
      </IconButton>
      <IconButton
        size="sm"
        label={t('Fit to width')}
        isActive={fitsWidth}
        className="@max-md:hidden"
        onPress={() => onChange('fit')}
      >
        <MoveHorizontal className="size-3.5" />
      </IconButton>
    </>
  )
}
