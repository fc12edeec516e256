import { mkdir, rm, writeFile } from 'node:fs/promises'
import { dirname, join, resolve, sep } from 'node:path'
import { promisify } from 'node:util'
import { HostError } from '../../http/hostError.ts'

type Target = { name: string; folder: string; command: string }

/** Unpacks a download by its file extension. Without a known one, the download is the program itself. */
export async function unpackArchive(bytes: Buffer, { name, folder, command }: Target): Promise<void> {
  try {
    if (/\.zip$/i.test(name)) await unpackZip(bytes, folder)
    else if (/\.(tgz|tar(\.\w+)?)$/i.test(name)) await unpackTar(bytes, folder)
    else await writeProgram(command, bytes)
  } catch (error) {
    const reason = error instanceof Error ? error.message : ''
    throw new HostError(422, 'agent_not_installable', `The download could not be unpacked. ${reason}`)
  }
}

export function pathInside(folder: string, name: string): string {
  const path = resolve(folder, name)
  if (path.startsWith(folder + sep)) return path
  throw new HostError(422, 'agent_not_installable', `"${name}" is outside the agent's own folder.`)
}

async function unpackZip(bytes: Buffer, folder: string): Promise<void> {
  const { unzip } = await import('fflate')
  const files = await promisify<Uint8Array, Record<string, Uint8Array>>(unzip)(bytes)
  for (const [name, content] of Object.entries(files))
    if (!name.endsWith('/')) await writeProgram(pathInside(folder, name), content)
}

async function unpackTar(bytes: Buffer, folder: string): Promise<void> {
  const { extract } = await import('tar')
  const file = join(folder, '.download')
  await writeFile(file, bytes)
  // `strict` turns the warning about an entry or link that leads out of the folder into an error.
  await extract({ file, cwd: folder, strict: true, preserveOwner: false })
  await rm(file)
}

/** Makes each file executable, because `unzip` doesn't return the permissions that a zip file may contain. */
async function writeProgram(path: string, content: Uint8Array): Promise<void> {
  await mkdir(dirname(path), { recursive: true })
  await writeFile(path, content, { mode: 0o755 })
}
