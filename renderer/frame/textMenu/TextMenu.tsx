/*
 * Exports the view that `notBuiltView` makes from a short description.
 */
import { notBuiltView } from '../../contracts/notBuilt.ts'

export const TextMenu = notBuiltView('menu for selected text and links')
