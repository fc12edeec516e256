/*
 * Exports the view that notBuiltView makes for side chat windows.
 */
import { notBuiltView } from '../../contracts/notBuilt.ts'

export const SideChatWindowRoot = notBuiltView('side chat windows')
