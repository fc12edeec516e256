/*
 * Reads a plugin's folder into a `PluginEntry`, and keeps going when parts of it are faulty. The
 * readers for the manifest, skills and servers each return what they could use and add faults to
 * one shared list of diagnostics. JSON files go through `readJson`, which checks that a file is
 * inside the folder before reading it and returns faults as values.
 */
import { readForeignTextSync } from '../files/readForeignFile.ts'
import { lstatSync, readdirSync, realpathSync } from 'node:fs'
import { join } from 'node:path'
import * as z from 'zod'
import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import {
  MCP_SERVER_NAME_PATTERN,
  McpServerTransportSchema,
} from '../../renderer/contracts/records/extensions/mcpServer.ts'
import { type PluginEntry, PluginEntrySchema } from '../../renderer/contracts/records/extensions/plugin.ts'
import { isInside } from '../files/projectPath.ts'
import { withoutByteOrderMark } from '../files/textEncoding.ts'

/*
 * A plugin is a folder:
 *
 *   plugin.json        name, version, description, keywords, and a section `quorvane` for what only we show
 *   skills/<name>/     with a SKILL.md each
 *   mcp.json           { "mcpServers": { "<name>": … } }, as other programs write it
 *   icon.png
 *
 * `${PLUGIN_ROOT}` in a server's command, arguments and variables stands for the plugin's folder.
 */

export const PLUGIN_NAME = /^[a-z\d][a-z\d.-]{0,63}$/
/**
 * 524,288 bytes. For a larger file, `readJson` returns the fault "is too large".
 */
const MAX_FILE_BYTES = 512 * 1024

/**
 * A loose object keeps unknown keys. That is how the section `quorvane` gets to `readPlugin`,
 * which validates it separately.
 */
const ManifestSchema = z.looseObject({
  name: z.string().regex(PLUGIN_NAME),
  version: z.string().optional(),
  description: z.string().optional(),
  keywords: z.array(z.string()).optional(),
})

type Diagnostics = PluginEntry['diagnostics']

/** Reads a plugin. Errors are listed in its diagnostics, and its valid parts can still be used. */
export function readPlugin(root: string, folderName: string, source: string): PluginEntry {
  const diagnostics: Diagnostics = []
  // The folder's name is used if the manifest gives none. The section is taken out, so `manifest`
  // contains only the remaining keys.
  const { name = folderName, quorvane: section, ...manifest } = readManifest(root, diagnostics)
  const skills = readSkillFolders(root, diagnostics)
  const parsedSection = PluginEntrySchema.shape.quorvane.safeParse(section ?? {})
  if (!parsedSection.success)
    diagnostics.push({ code: 'extension-invalid', message: z.prettifyError(parsedSection.error) })
  // An invalid section counts as empty, so the plugin's skills and servers stay usable.
  const quorvane = parsedSection.data ?? {}
  // The section refers to skills by folder name. A reference to a missing folder is reported but
  // stays in `quorvane`.
  for (const folder of Object.keys(quorvane.skills ?? {})) {
    if (!skills.some((skill) => skill.folder === folder))
      diagnostics.push({
        code: 'extension-unknown-skill',
        message: `There is no skill "${folder}".`,
        target: folder,
      })
  }
  return {
    name,
    root,
    source,
    manifest,
    quorvane,
    skills,
    mcpServers: readMcpServers(root, diagnostics),
    diagnostics,
  }
}

function readManifest(root: string, diagnostics: Diagnostics): Partial<z.infer<typeof ManifestSchema>> {
  const manifest = readJson(root, 'plugin.json')
  if ('missing' in manifest) {
    diagnostics.push({ code: 'manifest-missing', message: 'There is no plugin.json.' })
    return {}
  }
  if ('fault' in manifest) {
    diagnostics.push({ code: 'manifest-unreadable', message: manifest.fault })
    return {}
  }
  // One invalid field discards the whole manifest. With a number as its `version`, a plugin also
  // loses its `name` and gets that of its folder.
  const parsed = ManifestSchema.safeParse(manifest.value)
  if (!parsed.success) diagnostics.push({ code: 'manifest-invalid', message: z.prettifyError(parsed.error) })
  return parsed.data ?? {}
}

function readSkillFolders(root: string, diagnostics: Diagnostics): { folder: string }[] {
  const path = join(root, 'skills')
  try {
    // Checked before listing, so a link named `skills` can't lead out of the plugin. If there is
    // no such folder, the check throws `ENOENT`, which the `catch` treats as having no skills.
    if (!isWithin(root, path)) {
      diagnostics.push({
        code: 'path-escapes-root',
        message: "It is outside the plugin's folder.",
        target: 'skills',
      })
      return []
    }
    // A linked folder is skipped, because a directory entry describes the link itself. Whether a
    // folder contains a SKILL.md isn't checked here.
    return readdirSync(path, { withFileTypes: true })
      .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
      .map(({ name }) => ({ folder: name }))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT')
      diagnostics.push({ code: 'skills-unreadable', message: 'The skills cannot be read.' })
    return []
  }
}

function readMcpServers(root: string, diagnostics: Diagnostics): PluginEntry['mcpServers'] {
  const document = readJson(root, 'mcp.json')
  if ('missing' in document) return []
  if ('fault' in document) {
    diagnostics.push({ code: 'mcp-unreadable', message: document.fault })
    return []
  }
  // This is `false` if the document isn't an object, so the next check covers both a wrong
  // document and a missing `mcpServers`.
  const servers = isRecord(document.value) && document.value.mcpServers
  if (!isRecord(servers)) {
    diagnostics.push({ code: 'mcp-servers-not-object', message: 'mcp.json lists no "mcpServers".' })
    return []
  }
  return Object.entries(servers).flatMap(([name, value]) => {
    if (!MCP_SERVER_NAME_PATTERN.test(name)) {
      diagnostics.push({ code: 'mcp-name-unusable', message: 'This name cannot be used.', target: name })
      return []
    }
    // Fills in a missing type: `{ command: 'x' }` becomes `stdio`, and an entry without a command
    // becomes `http`. The spread comes last, so a type in the file wins. A value that isn't an
    // object is passed on as `false`, and fails validation.
    const entry = McpServerTransportSchema.safeParse(
      isRecord(value) && { type: value.command === undefined ? 'http' : 'stdio', ...value },
    )
    if (entry.success) return { name, entry: entry.data }
    diagnostics.push({ code: 'mcp-entry-invalid', message: z.prettifyError(entry.error), target: name })
    return []
  })
}

/**
 * Callers tell the cases apart with `in`, because `value` can be any JSON, including `null`.
 */
type JsonFile = { missing: true } | { fault: string } | { value: unknown }

export function readJson(root: string, name: string): JsonFile {
  const path = join(root, name)
  try {
    // Must stay inside the `try`: `isWithin` throws `ENOENT` for a missing file, which becomes
    // `missing` below. A link whose target doesn't exist counts as missing too.
    if (!isWithin(root, path)) return { fault: `${name} is outside its folder.` }
    return parseJson(name, withoutByteOrderMark(readForeignTextSync(path, MAX_FILE_BYTES)))
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    if (code === 'ENOENT') return { missing: true }
    return { fault: code === 'EFBIG' ? `${name} is too large.` : `${name} cannot be read.` }
  }
}

function parseJson(name: string, text: string): JsonFile {
  try {
    return { value: JSON.parse(text) as unknown }
  } catch (error) {
    // The parser's message contains a position. Replace it with the line, because editors show lines.
    const reason = (error as SyntaxError).message.replace(
      / at position (\d+).*$/s,
      (_, position) => ` at line ${text.slice(0, Number(position)).split('\n').length}`,
    )
    return { fault: `${name} is not JSON: ${reason}` }
  }
}

/**
 * Whether a path is inside a folder, even after following links. Plugins are untrusted, and a link in their
 * files could make the host read any other file.
 */
export function isWithin(root: string, path: string): boolean {
  // Both paths are resolved, because the root may itself be reached through a link. Throws if
  // either path doesn't exist, so callers must check or catch that.
  return isInside(realpathSync(root), realpathSync(path))
}

/**
 * Doesn't follow a link at the end of the path, so a link to a folder gives `false`, as does a
 * missing path.
 */
export function isFolder(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false
}
