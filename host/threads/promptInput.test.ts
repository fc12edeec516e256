import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, it } from 'vitest'
import type { PromptSegment } from '../../renderer/contracts/records/threads/promptSegment.ts'
import { testFolder } from '../git/testRepository.ts'
import { config } from '../testing/driveThread.ts'
import { findNamedFiles } from './namedFiles.ts'
import { arrangeCommand, toPromptBlocks } from './promptInput.ts'

async function blocksOf(segments: PromptSegment[], cwd: string) {
  const input = { prompt: '', config, segments }
  return toPromptBlocks(input, cwd, await findNamedFiles(input, cwd, { image: true }))
}

it('keeps text unchanged, and links the files that it mentions', async () => {
  const cwd = testFolder().path
  mkdirSync(join(cwd, 'docs'))
  writeFileSync(join(cwd, 'docs/a.md'), '')
  const content =
    'See @docs/a.md:3, @docs/a.md. @docs is no folder here, nor:\n  @pytest.fixture\n  @types/node @\0 '
  const long = `@${'x'.repeat(5000)} `
  const written = [
    { kind: 'text' as const, content: long + content },
    { kind: 'mcp' as const, id: 'm', name: 'github' },
  ]
  const link = { type: 'resource_link', name: 'a.md', uri: pathToFileURL(join(cwd, 'docs/a.md')).href }
  expect(await blocksOf(written, cwd)).toEqual([{ type: 'text', text: `${long}${content}@github` }, link])
})

it('quotes the line that a review comment is about', async () => {
  const place = { path: 'a.ts', lineNumber: 3, side: 'new', staged: false } as const
  const comment = { kind: 'diff_comment', ...place, lineText: 'const most = 3000', body: 'Why?' } as const
  expect(await blocksOf([comment], '/')).toEqual([
    { type: 'text', text: 'Review comment on a.ts:+3 (unstaged):\n> const most = 3000\n\nWhy?' },
  ])
})

it('puts a slash command before its attachments, and embeds supported images along with their paths', async () => {
  const cwd = testFolder().path
  const attach = (path: string) => {
    writeFileSync(join(cwd, path), 'x')
    return { kind: 'attachment' as const, path }
  }
  const segments = [attach('a.png'), attach('a.svg'), { ...attach('a.tiff'), mimeType: 'image/tiff' }]
  const given = async (content: string) =>
    (await blocksOf([...segments, { kind: 'text', content }], cwd)).map((block) =>
      block.type === 'text' ? block.text : block.type,
    )
  const places = `The user attached these pictures, in this order:\n${join(cwd, 'a.png')}`
  const attached = ['image', 'resource_link', 'resource_link']
  expect(await given('/review it')).toEqual(['/review it', ...attached, places])
  expect(await given('Look')).toEqual([places, ...attached, 'Look'])
})

it('puts a slash command where the agent expects it, and keeps the mentioned files in its text', async () => {
  const segments = [
    { kind: 'text' as const, content: '/review ' },
    { kind: 'file' as const, path: 'a.ts' },
    { kind: 'text' as const, content: ' well' },
  ]
  const [command, link] = await blocksOf(segments, '/')
  expect([command, link]).toMatchObject([{ text: '/review @a.ts well' }, { type: 'resource_link' }])
  const known = { type: 'text' as const, text: 'Known' }
  expect(arrangeCommand([command!, link!, known], { readsCommandLast: true })).toEqual([link, known, command])
  expect(arrangeCommand([command!, link!, known], {})).toEqual([
    command,
    link,
    { ...known, text: '\n\nKnown' },
  ])
  const attached = { type: 'resource_link' as const, name: 'b (1).txt', uri: 'file:///tmp/b%20(1).txt' }
  const stranger = { ...attached, name: 'c;$(d).txt', uri: 'file:///tmp/c;$(d).txt' }
  const placesFor = (agent: Parameters<typeof arrangeCommand>[1]) =>
    arrangeCommand([command!, link!, attached, stranger], agent).at(-1)
  const places = '\n\nThe user attached these files:\n/tmp/b (1).txt\n'
  expect(placesFor({})).toMatchObject({ text: `${places}/tmp/c;$(d).txt` })
  expect(placesFor({ dropsUnknownCommands: true })).toMatchObject({ text: `${places}/tmp/c??(d).txt` })
})
