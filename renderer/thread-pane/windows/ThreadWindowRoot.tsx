/*
 * Exports what `notBuiltView` returns for 'thread windows'.
 */
import { notBuiltView } from '../../contracts/notBuilt.ts'

export const ThreadWindowRoot = notBuiltView('thread windows')
