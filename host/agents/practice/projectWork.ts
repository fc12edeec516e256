import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative } from 'node:path'
import { fenced } from './samples.ts'
import { Refused, type Turn } from './turn.ts'

/* The practice agent's real work in the project, such as listing and editing files. */

/** Mentions signing in, because some users have a real agent, but no sign-in yet. */
export const WAY_ON = 'For real work, install another agent or sign in to it in Settings, Agents.'

export async function listFiles(turn: Turn): Promise<string[]> {
  const names = await turn.call({ title: 'List files', kind: 'search', path: turn.cwd }, async () => {
    const entries = await readdir(turn.cwd, { withFileTypes: true })
    const found = entries
      .filter(({ name }) => !name.startsWith('.') && name !== 'node_modules')
      .map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name))
      .sort()
    return { result: found, output: found.join('\n') }
  })
  await turn.say(
    names.length === 0
      ? 'This folder is empty. `edit notes.md` would make a first file.'
      : `${names.length === 1 ? 'There is 1 entry' : `There are ${names.length} entries`} here:\n\n${names
          .slice(0, 40)
          .map((name) => `- \`${name}\``)
          .join('\n')}\n`,
  )
  return names
}

export async function readAloud(turn: Turn, rest: string): Promise<void> {
  const path = pathIn(turn.cwd, rest || 'README.md')
  if (!existsSync(path))
    return turn.say(`There is no file \`${relative(turn.cwd, path)}\`. \`files\` shows what there is.`)
  const content = await turn.call(
    { title: `Read ${relative(turn.cwd, path)}`, kind: 'read', path, input: { path } },
    async () => {
      const text = await readFile(path, 'utf8')
      return { result: text, output: text.slice(0, 20_000) }
    },
  )
  const lines = content.split('\n')
  await turn.say(
    `\`${relative(turn.cwd, path)}\` has ${lines.length} lines. It begins:\n\n${fenced('', lines.slice(0, 12).join('\n'))}\n`,
  )
}

export async function editFile(turn: Turn, rest: string): Promise<void> {
  const path = pathIn(turn.cwd, /[\w./-]+\.\w+/.exec(rest)?.[0] ?? 'notes.md')
  const name = relative(turn.cwd, path)
  const oldText = existsSync(path) ? await readFile(path, 'utf8') : null
  const newText = `${oldText ?? `# ${name}\n`}${oldText && !oldText.endsWith('\n') ? '\n' : ''}\nA line from the practice agent.\n`
  await turn.say(`I would add a line to \`${name}\`. Have a look at the change.`)
  const diff = { type: 'diff' as const, path, oldText, newText }
  const isAllowed = await turn.call(
    { title: `Edit ${name}`, kind: 'edit', path, input: { path } },
    async (toolCallId) => {
      await turn.update({ sessionUpdate: 'tool_call_update', toolCallId, content: [diff] })
      if (!(await turn.ask(toolCallId, `Edit ${name}`, 'edit', { path }))) return { result: false }
      await mkdir(dirname(path), { recursive: true })
      await writeFile(path, newText)
      return { result: true, content: [diff] }
    },
  )
  await turn.say(isAllowed ? 'Done. The change stands under Changes.' : 'Then I leave the file as it is.')
}

export async function runCommand(turn: Turn, rest: string): Promise<void> {
  const command = rest || 'git status'
  try {
    await turn.run(command)
  } catch (error) {
    if (!(error instanceof Refused)) throw error
    return turn.say('All right, I did not run it.')
  }
  await turn.say(`\`${command}\` has ended. Its output is in the row above.`)
}

export async function runInBackground(turn: Turn, rest: string): Promise<void> {
  const command =
    rest ||
    `node -e "let n = 0; setInterval(() => (n < 600 ? console.log('tick ' + ++n) : process.exit()), 1000)"`
  try {
    await turn.leaveRunning(command)
  } catch (error) {
    if (!(error instanceof Refused)) throw error
    return turn.say('All right, I did not start it.')
  }
  await turn.say('It runs in the background now. You can watch its output and stop it.')
}

export async function giveTour(turn: Turn): Promise<void> {
  const steps = ['Look at the files', 'Read one of them', 'Say what I found']
  await turn.plan(steps, 0)
  const names = await listFiles(turn)
  await turn.plan(steps, 1)
  const readable = names.find((name) => /^readme/i.test(name)) ?? names.find((name) => /\.\w+$/.test(name))
  if (readable) await readAloud(turn, readable)
  await turn.plan(steps, 2)
  await turn.say('That was the tour. `edit notes.md` shows how changes are reviewed.')
  await turn.plan(steps, steps.length)
}

function pathIn(cwd: string, path: string): string {
  return isAbsolute(path) ? path : join(cwd, path)
}
