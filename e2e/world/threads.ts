import { BUTTON_TALK, LONG_TALK } from './roughTalk.ts'
import { WORKTREE_BRANCH } from './repositories.ts'
import { type NewThread, scripted, type World } from './world.ts'

const AN_HOUR_MS = 3_600_000

/** Adds the threads whose state survives a restart of the host. One by one, to keep their order stable. */
export async function addRestingThreads(world: World): Promise<void> {
  const add = adderFor(world)
  const { threads, command } = world
  for (const [name, project, talk] of [
    ['long', 'web shop', LONG_TALK],
    ['rough', 'bakery', BUTTON_TALK],
  ] as const) {
    for (const [turn, [prompt]] of talk.entries())
      await (turn ? world.prompt(threads[name], prompt) : add(name, { project, prompt, trusted: true }))
    await command(threads[name], { kind: 'acknowledge' })
  }
  await add('archived', { project: 'handbook', prompt: 'Read releases.md' })
  await command(threads.archived, { kind: 'archive' })
  await add('done', { prompt: 'Run git log --oneline', trusted: true })
  await command(threads.done, { kind: 'acknowledge' })
  await command(threads.done, { kind: 'set-done', done: true })
  await add('interrupted', {
    project: 'tides',
    prompt: scripted(
      'Check the spring tides of this year.',
      { say: 'I begin with March.' },
      { wait: AN_HOUR_MS },
    ),
    until: 'working',
  })
  await add('failed', {
    project: 'tides',
    prompt: scripted('Import the harbour tables.', { fail: 'The model is overloaded. Try again later.' }),
    until: 'error',
  })
  await add('inWorktree', {
    prompt: 'Edit docs/gift-cards.md',
    trusted: true,
    worktreePath: world.worktree.path,
    worktreeBranch: WORKTREE_BRANCH,
  })
  await add('starred', { prompt: 'Explain src/cart.ts' })
  await command(threads.starred, { kind: 'acknowledge' })
  await command(threads.starred, { kind: 'set-starred', starred: true })
  await add('finished', { prompt: 'Run git status --short', trusted: true })
  await world.prompt(threads.finished, 'Plan a short walk through this project')
}

/** Adds the threads whose state lasts only while their agent runs. */
export async function addLiveThreads(world: World): Promise<void> {
  const add = adderFor(world)
  await Promise.all([
    add('idle', { project: 'handbook', prompt: 'List the files' }),
    add('working', {
      prompt: scripted('Speed up the checkout.', { say: 'I measure it first.' }, { wait: AN_HOUR_MS }),
      until: 'working',
    }),
    add('needsApproval', { prompt: 'Edit docs/hours.md', until: 'needs_approval' }),
    add('needsReply', {
      project: 'tides',
      prompt: 'Question me before you store the tides',
      until: 'needs_reply',
    }),
  ])
  await world.command(world.threads.idle, { kind: 'acknowledge' })
}

function adderFor({ threads, addThread }: World) {
  return (key: keyof World['threads'], thread: Omit<NewThread, 'title'>) =>
    addThread({ threadId: threads[key].id, title: threads[key].title, ...thread })
}
