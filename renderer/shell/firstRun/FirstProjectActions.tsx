import { notBuiltView } from '../../contracts/notBuilt.ts'
import type { ReactNode } from 'react'

export const FirstProjectActions = notBuiltView<{ trigger?: ReactNode }>('menu for adding a project')
