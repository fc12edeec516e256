import { keepFocusInDialogs } from '../renderer/frame/controls/keepFocusInDialogs.ts'

// The product does so for every dialog. Without it, a key pressed after the focused control has gone reaches nobody.
keepFocusInDialogs()
