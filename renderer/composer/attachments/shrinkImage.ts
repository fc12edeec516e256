import { takingTurns } from '../../runtime/values/takingTurns.ts'

export type ImageFit = 'cover' | 'contain'
type Size = { width: number; height: number }

export type ShrinkPlan = { area: Size & { x: number; y: number }; steps: Size[] }

const NEVER_RASTERISED = /^data:image\/(?:svg|gif)|\.(?:svg|gif)(?:[?#]|$)/i
/** Limits how many images are scaled at the same time, because each is held in memory as a whole. */
const inTurn = takingTurns(2)

/**
 * Returns a blob URL of the loaded image, scaled to its displayed size. Undefined if that saves nothing or
 * fails.
 */
export async function shrinkImage(
  image: HTMLImageElement,
  fit: ImageFit,
  scale: number,
): Promise<string | undefined> {
  const bounds = image.getBoundingClientRect()
  const [width, height] = [bounds.width || image.clientWidth, bounds.height || image.clientHeight]
  if (!image.currentSrc || NEVER_RASTERISED.test(image.currentSrc) || width < 1 || height < 1)
    return undefined
  const factor = devicePixelRatio * scale
  const plan = planShrink(
    { width: image.naturalWidth, height: image.naturalHeight },
    { width: whole(width * factor), height: whole(height * factor) },
    fit,
  )
  // On failure the original image stays visible, for example if it can't be read because of its origin.
  return plan && inTurn(() => applyShrinkPlan(image, plan)).catch(() => undefined)
}

/** Plans the scaling in steps of one half. A single step would lose fine lines. */
export function planShrink(natural: Size, target: Size, fit: ImageFit): ShrinkPlan | undefined {
  const factor = Math.min(target.width / natural.width, target.height / natural.height, 1)
  const area = fit === 'cover' ? centredCrop(natural, target) : { x: 0, y: 0, ...natural }
  const output =
    fit === 'cover'
      ? target
      : { width: whole(natural.width * factor), height: whole(natural.height * factor) }
  const steps: Size[] = []
  for (let size: Size = area; size.width > output.width || size.height > output.height; steps.push(size)) {
    size = {
      width: Math.max(output.width, whole(size.width / 2)),
      height: Math.max(output.height, whole(size.height / 2)),
    }
  }
  return steps.length > 0 ? { area, steps } : undefined
}

function centredCrop(natural: Size, target: Size): ShrinkPlan['area'] {
  const width = Math.min(natural.width, whole((natural.height * target.width) / target.height))
  const height = Math.min(natural.height, whole((natural.width * target.height) / target.width))
  return {
    x: Math.round((natural.width - width) / 2),
    y: Math.round((natural.height - height) / 2),
    width,
    height,
  }
}

const whole = (value: number) => Math.max(Math.round(value), 1)

async function applyShrinkPlan(image: HTMLImageElement, { area, steps }: ShrinkPlan): Promise<string> {
  let bitmap = await createImageBitmap(image, area.x, area.y, area.width, area.height)
  try {
    for (const size of steps) {
      const larger = bitmap
      const options = { resizeWidth: size.width, resizeHeight: size.height, resizeQuality: 'high' } as const
      bitmap = await createImageBitmap(larger, options).catch(() =>
        draw(larger, size).transferToImageBitmap(),
      )
      larger.close()
    }
    return URL.createObjectURL(await draw(bitmap, bitmap).convertToBlob({ type: 'image/png' }))
  } finally {
    bitmap.close()
  }
}

function draw(bitmap: ImageBitmap, { width, height }: Size): OffscreenCanvas {
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')
  if (!context) throw new Error('No canvas to draw on')
  context.imageSmoothingQuality = 'high'
  context.drawImage(bitmap, 0, 0, width, height)
  return canvas
}
