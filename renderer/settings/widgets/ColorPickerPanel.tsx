/*
 * Lays out an area for saturation and brightness, a slider for the hue and a field for the hex
 * value. None of them gets a value or a handler here: they share the color through the context of
 * the surrounding ColorPicker, which keeps them in step.
 */
import { ColorArea } from 'react-aria-components/ColorArea'
import { ColorField, Input } from 'react-aria-components/ColorField'
import { ColorSlider, ColorThumb, SliderTrack } from 'react-aria-components/ColorSlider'
import { ColorSwatch } from 'react-aria-components/ColorSwatch'
import { t } from '../../frame/text/t.ts'

/**
 * The white border and the dark ring keep the thumb visible on light and dark colors. The slider
 * adds top-1/2 to center its thumb across the track.
 */
const THUMB =
  'size-4 rounded-full border-2 border-white ring-1 ring-black/40 data-focus-visible:ring-2 data-focus-visible:ring-focus'

/** Edits the value of the `ColorPicker` (react-aria-components) around it. */
export function ColorPickerPanel() {
  return (
    <div className="flex w-full min-w-52 flex-col gap-3">
      <ColorArea
        aria-label={t('Saturation and brightness')}
        colorSpace="hsb"
        xChannel="saturation"
        yChannel="brightness"
        className="h-36 rounded-md"
      >
        <ColorThumb className={THUMB} />
      </ColorArea>
      <ColorSlider aria-label={t('Hue')} colorSpace="hsb" channel="hue">
        <SliderTrack className="h-3 rounded-full">
          <ColorThumb className={`top-1/2 ${THUMB}`} />
        </SliderTrack>
      </ColorSlider>
      <ColorField
        aria-label={t('Hex colour')}
        className="flex h-control items-center gap-2 rounded-md bg-field px-2 ring-focus focus-within:ring-1"
      >
        <ColorSwatch className="size-4 shrink-0 rounded-sm border border-border" />
        <Input className="w-0 flex-1 bg-transparent font-mono text-sm outline-none" />
      </ColorField>
    </div>
  )
}
