import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { AppWindow } from '../harness/appWindow.ts'
import type { Place } from '../world/place.ts'

export async function chooseToAddProject({ page, press }: AppWindow, way: string): Promise<void> {
  await press(page.getByRole('button', { name: 'Add project', exact: true }))
  await press(page.getByRole('menuitem', { name: way }))
}

/** Makes the system's folder dialog return this folder. */
export function installFolderDialog(place: Place, folder: string): void {
  writeFileSync(join(place.bin, 'zenity'), `#!/bin/sh\necho '${folder}'\n`, { mode: 0o755 })
}

/** Installs a `gh` that is signed in to one account, and lists three repositories. */
export function installSignedInGh(place: Place): void {
  const script = `#!/bin/sh
case "$1 $2" in
  "auth status") printf 'github.com\\n  ✓ Logged in to github.com account robin (keyring)\\n' ;;
  "auth token") echo token ;;
  *) echo '["robin/bakery","Orders and opening hours of the shop",true,null]
["robin/tides","Tide tables for small harbours",false,null]
["harbour/handbook",null,false,null]' ;;
esac`
  writeFileSync(join(place.bin, 'gh'), script, { mode: 0o755 })
}
