import type { Ref } from 'react'
import { notBuiltView } from '../../contracts/notBuilt.ts'

export const TerminalSurface = notBuiltView<{
  ref?: Ref<{ focus: () => void }>
  terminalId: string
  enabled?: boolean
  visible?: boolean
  baseFontSize?: number
  openLinksInNativeBrowser?: boolean
  onTerminalResize?: ((size: { cols: number; rows: number }) => void) | undefined
}>('terminal surface')
