type QrDecoder = (
  source: CanvasImageSource & ImageBitmapSource,
  width: number,
  height: number,
) => Promise<string | undefined>
type BarcodeDetectorClass = new (options: { formats: string[] }) => {
  detect: (source: ImageBitmapSource) => Promise<{ rawValue: string }[]>
}

/** Returns a reader for QR codes: the system's own if there is one, otherwise a library. */
export function createQrDecoder(): QrDecoder {
  const detector = createDetector()
  if (detector)
    return async (source) => (await detector.detect(source)).find(({ rawValue }) => rawValue)?.rawValue

  const canvas = document.createElement('canvas')
  const context = canvas.getContext('2d', { willReadFrequently: true })
  return async (source, width, height) => {
    if (!context || width <= 0 || height <= 0) return undefined
    const { default: decode } = await import('qr/decode.js')
    Object.assign(canvas, { width, height })
    context.drawImage(source, 0, 0, width, height)
    const pixels = context.getImageData(0, 0, width, height)
    try {
      return decode(pixels)
    } catch {
      return undefined // The library throws if the picture has no code.
    }
  }
}

export async function decodeQrImage(file: Blob): Promise<string | undefined> {
  const bitmap = await createImageBitmap(file)
  return createQrDecoder()(bitmap, bitmap.width, bitmap.height).finally(() => bitmap.close())
}

function createDetector() {
  const { BarcodeDetector } = globalThis as { BarcodeDetector?: BarcodeDetectorClass }
  try {
    return BarcodeDetector && new BarcodeDetector({ formats: ['qr_code'] })
  } catch {
    return undefined // The system's reader doesn't support QR codes.
  }
}
