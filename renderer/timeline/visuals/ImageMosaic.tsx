/*
 * Lays out a list of images as a grid of equal tiles, or as one ordinary card when there is a
 * single image. If there are more images than tiles, the last tile also stands for the rest and
 * shows them in a popover on hover. Tiles and popover both draw through `ConversationImage`, which
 * converts an image for the shared card. The popover depends on two states: the pointer changes
 * the hover state at once, and a timer carries that over to the open state.
 */
import { useEffect, useMemo, useRef, useState, type PointerEvent } from 'react'
import { Popover } from 'react-aria-components/Popover'
import { t } from '../../frame/text/t.ts'
import type { DisplayImage } from '../../state/conversation/projection/displayImages.ts'
import { useItemMarkdownContext } from '../ItemMarkdownContext.ts'
import { MarkdownImageCard, type ImageCardOptions } from '../media/cards/MarkdownImageCard.tsx'
import { displayImageAsLightboxItem } from '../media/collection/collectThreadMedia.ts'
import { MAX_TILES, mosaicGrid, TILE_ASPECT, TILE_GAP } from './imageMosaicHeight.ts'

const OPEN_DELAY_MS = 250
const CLOSE_DELAY_MS = 150
const MAX_POPOVER_TILES = 9
/**
 * Popover width in pixels by column count: 140 for one column, 240 for two and 352 for three.
 */
const POPOVER_WIDTHS = [140, 240, 352]

/** `pendingTileCount` reserves space for images that are still being created. */
export function ImageMosaic({
  sources,
  pendingTileCount = 0,
}: {
  sources: DisplayImage[]
  pendingTileCount?: number
}) {
  const total = sources.length + Math.max(0, pendingTileCount)
  // Pending images alone draw nothing. Their tiles only appear beside at least one finished image.
  if (sources.length === 0) return null
  if (total === 1) return <ConversationImage source={sources[0]!} />
  const { columns, maxWidth } = mosaicGrid(total)
  return (
    <div
      data-quorvane-image-mosaic="true"
      data-mosaic-count={total}
      className="grid"
      style={{ gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))`, gap: TILE_GAP, maxWidth }}
    >
      {Array.from({ length: Math.min(total, MAX_TILES) }, (_, index) => {
        const source = sources[index]
        // Compares `sources`, not `total`, because pending images have nothing to show in the
        // popover. With 8 sources, index 5 shows its own image and passes on the 2 after it. With
        // 6 sources and 2 pending images, it stays an ordinary tile.
        const standsForMore = index === MAX_TILES - 1 && sources.length > MAX_TILES
        return (
          <div key={index} className="rounded-md bg-content-fill" style={{ aspectRatio: TILE_ASPECT }}>
            {source &&
              (standsForMore ? (
                <MosaicOverflowTile source={source} overflowSources={sources.slice(MAX_TILES)} />
              ) : (
                <ConversationImage source={source} layout="tile" />
              ))}
          </div>
        )
      })}
    </div>
  )
}

function ConversationImage({ source, ...options }: ImageCardOptions & { source: DisplayImage }) {
  const readiness = useItemMarkdownContext()?.remoteImageReadiness
  const image = useMemo(() => displayImageAsLightboxItem(source, readiness), [source, readiness])
  return <MarkdownImageCard image={image} {...options} />
}

function MosaicOverflowTile({
  source,
  overflowSources,
}: {
  source: DisplayImage
  overflowSources: DisplayImage[]
}) {
  const tile = useRef<HTMLDivElement>(null)
  const [isHovered, setHovered] = useState(false)
  const [isOpen, setOpen] = useState(false)
  // Each change of the hover state cancels the timer of the previous one. A pointer that crosses
  // the tile in under 250 ms therefore opens nothing, and one that moves from the tile to the
  // popover has 150 ms to cross the gap before it closes.
  useEffect(() => {
    const timer = setTimeout(() => setOpen(isHovered), isHovered ? OPEN_DELAY_MS : CLOSE_DELAY_MS)
    return () => clearTimeout(timer)
  }, [isHovered])
  useEffect(() => {
    if (!isOpen) return undefined
    // Listen on the window, because this popover never has the focus. Elements below it must not receive
    // Escape, or a panel around the conversation would close, too.
    function closeOnEscape(event: KeyboardEvent): void {
      if (event.key !== 'Escape') return
      event.stopPropagation()
      // Reset both states. Closing alone would leave the hover state true, so a later pointer
      // entry would change nothing and the effect above wouldn't open the popover again.
      setHovered(false)
      setOpen(false)
    }
    window.addEventListener('keydown', closeOnEscape, true)
    return () => window.removeEventListener('keydown', closeOnEscape, true)
  }, [isOpen])
  function close(): void {
    setHovered(false)
    setOpen(false)
  }
  const hover = {
    // A touch also enters the element, but must not count as hovering, or a tap would open the
    // popover.
    onPointerEnter: ({ pointerType }: PointerEvent) => setHovered(pointerType !== 'touch'),
    onPointerLeave: () => setHovered(false),
  }
  const overflowCount = overflowSources.length
  // With 20 images, 14 are left for the popover. It shows 9 of them in 3 columns, and its last
  // tile carries the remaining count of 5. The list has at least one image here, so there is at
  // least one column to look up a width for.
  const shown = overflowSources.slice(0, MAX_POPOVER_TILES)
  const columns = Math.min(shown.length, 3)
  return (
    <div ref={tile} className="size-full" {...hover}>
      <ConversationImage source={source} layout="tile" overflowCount={overflowCount} onPreviewOpen={close} />
      <Popover
        isNonModal
        triggerRef={tile}
        isOpen={isOpen}
        onOpenChange={close}
        placement="top end"
        offset={6}
      >
        <section
          aria-label={t('{overflowCount, plural, one {Show # more image} other {Show # more images}}', {
            overflowCount,
          })}
          className="grid max-w-[calc(100vw-24px)] auto-rows-[6rem] gap-1 rounded-panel bg-overlay p-1.5 shadow-overlay"
          style={{
            gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))`,
            width: POPOVER_WIDTHS[columns - 1],
          }}
          {...hover}
        >
          {shown.map((other, index) => (
            <ConversationImage
              key={index}
              source={other}
              layout="tile"
              showActions={false}
              overflowCount={index === shown.length - 1 ? overflowCount - shown.length : 0}
              onPreviewOpen={close}
            />
          ))}
        </section>
      </Popover>
    </div>
  )
}
