import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Place } from './place.ts'

const PICTURE = fileURLToPath(new URL('../../docs/window.png', import.meta.url))

/**
 * Installs an `adb` that has one phone, whose screen never changes. It logs its arguments to `adb.log` in the
 * folder of the test data.
 */
export function installStandInAdb({ bin, folder }: Place): void {
  const script = `#!/bin/sh
echo "$@" >> '${join(folder, 'adb.log')}'
case "$*" in
  'devices -l') printf 'List of devices attached\\n1234 device product:shiba model:Pixel_8 device:shiba\\n' ;;
  *screencap*) cat '${PICTURE}' ;;
  *uiautomator*) echo '<hierarchy><node class="Button" text="Order" clickable="true" /></hierarchy>' ;;
esac
`
  writeFileSync(join(bin, 'adb'), script, { mode: 0o755 })
}
