/*
 * Renders eight images, two more than the mosaic has tiles, and follows the popover for the rest
 * from hover to Escape. The input takes the focus, so the key press starts outside the popover.
 */
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../theme/theme.css'
import { ImageMosaic } from './ImageMosaic.tsx'

const picture = {
  src: 'data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"/>',
  mime: 'image/svg+xml',
  extension: 'svg',
  fileName: 'a.svg',
  alt: 'A',
}

it('shows more images while the pointer is over the last tile, until Escape is pressed', async () => {
  // Escape would bubble from the focused input to this handler if the popover's listener on the
  // window let it through.
  const onKeyDown = vi.fn()
  await render(
    <div onKeyDown={onKeyDown}>
      <input autoFocus aria-label="Message" className="block h-60" />
      <ImageMosaic sources={Array.from({ length: 8 }, () => picture)} />
    </div>,
  )
  const further = page.getByRole('region', { name: 'Show 2 more images' })
  await page.getByRole('button', { name: 'Show 2 more images' }).hover()
  await expect.element(further).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(further).not.toBeInTheDocument()
  expect(onKeyDown).not.toHaveBeenCalled()
})
