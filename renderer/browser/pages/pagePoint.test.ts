import { expect, it } from 'vitest'
import { mirrorPointToPage } from './pagePoint.ts'

const page = { deviceWidth: 1280, deviceHeight: 800 }
const box = { left: 100, top: 0, width: 640, height: 640 }

it.each([
  ['inside the picture', 110, 130, { x: 20, y: 20 }],
  ['at the last corner of the picture', 740, 520, { x: 1280, y: 800 }],
])('maps a point %s to the page position $3', (_name, x, y, point) => {
  expect(mirrorPointToPage(box, page, x, y)).toEqual(point)
})

it('maps a point on the bar above the picture to no page position', () => {
  expect(mirrorPointToPage(box, page, 110, 119)).toBeNull()
})
