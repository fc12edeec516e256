import { notBuiltView } from '../../contracts/notBuilt.ts'
import type { ReactNode } from 'react'

export const LinkChip = notBuiltView<{ href: string; children: ReactNode; resolveTitle?: boolean }>(
  'link chip',
)
