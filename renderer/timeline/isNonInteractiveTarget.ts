const ROLES = 'button link checkbox radio switch option tab slider menuitem menuitemcheckbox menuitemradio'
const CONTROLS = [
  'button, a[href], input, textarea, select, option, label, summary',
  '[contenteditable]:not([contenteditable=false])',
  ...ROLES.split(' ').map((role) => `[role=${role}]`),
].join(', ')

/** Tells a click on the conversation's text from one on a control. */
export function isNonInteractiveTarget(target: EventTarget | null): boolean {
  return target instanceof Element && !target.closest(CONTROLS)
}
