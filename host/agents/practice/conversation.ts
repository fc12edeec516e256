import type { AvailableCommand } from '@agentclientprotocol/sdk/unstable'
import { leadCrew } from './leadCrew.ts'
import {
  editFile,
  giveTour,
  listFiles,
  readAloud,
  runCommand,
  runInBackground,
  WAY_ON,
} from './projectWork.ts'
import {
  askByForm,
  askForChoice,
  askInMessage,
  askOne,
  askSeveral,
  askToVisit,
  proposePlan,
} from './questions.ts'
import { HTML_VISUAL, MARKDOWN, MATH, NATIVE_VISUAL, REASONING } from './samples.ts'
import {
  compact,
  delegate,
  fail,
  fillContext,
  makeManyItems,
  showImages,
  showTools,
  tellSettings,
  warn,
  workSlowly,
  writeAtLength,
} from './shows.ts'
import type { Turn } from './turn.ts'

type Skill = {
  name: string
  description: string
  /** What the user can write after the skill's name. */
  hint?: string
  /**
   * Matches the text after the skill's name. If it doesn't match, the message is a sentence that only happens
   * to begin with this name.
   */
  takes?: RegExp
  /** Other words with which the user can ask for the skill. */
  words?: RegExp
  /** Whether the skill changes the project. In plan mode, the agent then only proposes a plan. */
  acts?: true
  answer(turn: Turn, rest: string): Promise<unknown>
}

const NUMBER = /^\d/
/**
 * Matches the name of a file, quoted or not. A request such as “Add a test for the parser” names no file, and
 * only a real agent could do it.
 */
const FILE = /^(?:(["'`]).*\1|\S+|.*\.\w+)$/
const COMMAND = /^(?!(the|all|an?|my|our|this|of|for|is)\b)/i

const GROUPS: Readonly<Record<string, readonly Skill[]>> = {
  'Find your way': [{ name: 'help', description: 'List what I can show', answer: listSkills }],
  'Work on this project': [
    {
      name: 'files',
      description: 'List the files',
      words: /^\/?(list|ls)( (the )?files)?$|^what('s| is) in (here|this folder)\b/i,
      answer: listFiles,
    },
    {
      name: 'read',
      description: 'Read a file',
      hint: 'file',
      takes: FILE,
      words: /^\/?(show|open|explain) \S+\.\w+$/i,
      answer: readAloud,
    },
    {
      name: 'edit',
      description: 'Add a line to a file',
      hint: 'file',
      takes: FILE,
      words: /^\/?(change|write) \S+\.\w+$/i,
      acts: true,
      answer: editFile,
    },
    {
      name: 'run',
      description: 'Run a command after asking you',
      hint: 'command',
      takes: COMMAND,
      acts: true,
      answer: runCommand,
    },
    {
      name: 'background',
      description: 'Leave a command running',
      hint: 'command',
      takes: COMMAND,
      acts: true,
      answer: runInBackground,
    },
    {
      name: 'tour',
      description: 'Follow a short plan through the project',
      words: /^\/?plan( a short walk through this project)?$/i,
      answer: giveTour,
    },
    {
      name: 'subagent',
      description: 'Send sub-agents through the project',
      hint: 'how many',
      takes: NUMBER,
      answer: delegate,
    },
    {
      name: 'delegate',
      description: 'Hand a task to a member of my crew',
      hint: '@role task',
      answer: leadCrew,
    },
  ],
  'See what answers can hold': [
    {
      name: 'markdown',
      description: 'Headings, lists, tables and code',
      answer: (turn) => turn.say(MARKDOWN),
    },
    { name: 'math', description: 'Formulas', answer: (turn) => turn.say(MATH) },
    { name: 'images', description: 'Pictures in a message and from a tool', answer: showImages },
    {
      name: 'visual',
      description: 'Charts and tables that you can work with',
      answer: (turn) => turn.say(NATIVE_VISUAL),
    },
    { name: 'html', description: 'A small page inside the answer', answer: (turn) => turn.say(HTML_VISUAL) },
    { name: 'think', description: 'Reasoning before an answer', answer: reason },
    { name: 'tools', description: 'One call of every kind, none of them real', answer: showTools },
  ],
  'Be asked': [
    {
      name: 'propose',
      description: 'A plan to approve',
      words: /^Please revise the plan/,
      answer: proposePlan,
    },
    { name: 'question', description: 'One question', words: /^question me\b/i, answer: askOne },
    { name: 'questions', description: 'Several questions of different kinds', answer: askSeveral },
    { name: 'choice', description: 'A plain choice', answer: askForChoice },
    { name: 'form', description: 'A form with checked fields', answer: askByForm },
    { name: 'link', description: 'A page to visit', answer: askToVisit },
    { name: 'reply', description: 'Questions at the end of a message', answer: askInMessage },
  ],
  'Try the controls': [
    {
      name: 'slow',
      description: 'A slow turn to steer, queue behind or stop',
      hint: 'seconds',
      takes: NUMBER,
      answer: workSlowly,
    },
    { name: 'long', description: 'A long answer', hint: 'sections', takes: NUMBER, answer: writeAtLength },
    { name: 'many', description: 'Many rows at once', hint: 'rows', takes: NUMBER, answer: makeManyItems },
    { name: 'context', description: 'Fill the context', hint: 'percent', takes: NUMBER, answer: fillContext },
    { name: 'compact', description: 'Make room in the context', answer: compact },
    {
      name: 'settings',
      description: 'Tell the model, effort, mode and attachments I got',
      answer: tellSettings,
    },
    { name: 'warning', description: 'A warning', answer: warn },
    { name: 'error', description: 'A turn that fails', answer: fail },
  ],
}

const SKILLS = Object.values(GROUPS).flat()

/** The commands that the composer offers. A name with a dollar sign is a skill. */
export const COMMANDS: readonly AvailableCommand[] = [
  ...SKILLS.map(({ name, description, hint }) => ({ name, description, ...(hint && { input: { hint } }) })),
  { name: '$tour', description: 'Get to know a project' },
]

/** Answers a prompt. There is no model behind the practice agent, so it looks for a few plain words. */
export async function answer(turn: Turn, prompt: string): Promise<void> {
  const text = prompt.trim()
  const [, sign = '', word = '', rest = ''] = /^([/$]?)(\w*)\s*(.*)$/s.exec(text)!
  const skill =
    SKILLS.find(
      (known) => known.name === word.toLowerCase() && (sign !== '' || rest === '' || canTake(known, rest)),
    ) ?? SKILLS.find(({ words }) => words?.test(text))
  if (turn.session.mode === 'plan' && skill?.acts) await proposePlan(turn)
  else if (skill) await skill.answer(turn, rest.replace(/^(["'`])(.*)\1$/s, '$2'))
  else await introduce(turn)
}

function canTake({ hint, takes }: Skill, rest: string): boolean {
  return hint !== undefined && (takes?.test(rest) ?? true)
}

/**
 * Answers prompts that the practice agent doesn't understand. Most users want real work done, and should
 * learn at once that this is the wrong agent.
 */
const introduce = (turn: Turn) =>
  turn.say(
    `I am the practice agent: I have no model, so I can't do this. \`help\` shows what I can do.\n\n${WAY_ON}`,
  )

function listSkills(turn: Turn): Promise<void> {
  const lists = Object.entries(GROUPS).map(
    ([title, skills]) => `**${title}**\n\n${skills.map(listed).join('\n')}`,
  )
  return turn.say(`${['I know only a few words. Try:', ...lists, WAY_ON].join('\n\n')}\n`)
}

function listed({ name, hint, description }: Skill): string {
  return `- \`${name}${hint ? ` [${hint}]` : ''}\`: ${description}`
}

async function reason(turn: Turn): Promise<void> {
  await turn.think(REASONING)
  await turn.say(
    'Retry three times, waiting twice as long each time, and only for requests that are safe to repeat.',
  )
}
