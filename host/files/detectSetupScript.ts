import { readdir } from 'node:fs/promises'

const PYTHON_PACKAGES =
  process.platform === 'win32'
    ? 'python -m venv .venv\n.venv\\Scripts\\pip install -r requirements.txt'
    : 'python3 -m venv .venv && .venv/bin/pip install -r requirements.txt'

/**
 * The commands that prepare a fresh checkout, each with the file that shows that it is needed. Only the first
 * match in each group is used.
 */
const COMMANDS: readonly (readonly (readonly [file: string, command: string])[])[] = [
  [
    ['pnpm-lock.yaml', 'pnpm install --frozen-lockfile'],
    ['yarn.lock', 'yarn install'],
    ['bun.lock', 'bun install'],
    ['bun.lockb', 'bun install'],
    ['package-lock.json', 'npm ci'],
    ['package.json', 'npm install'],
  ],
  [
    ['uv.lock', 'uv sync'],
    ['poetry.lock', 'poetry install'],
    ['Pipfile.lock', 'pipenv sync'],
    ['requirements.txt', PYTHON_PACKAGES],
  ],
  [['Gemfile.lock', 'bundle install']],
  [['composer.lock', 'composer install']],
  [['go.mod', 'go mod download']],
  [['Cargo.toml', 'cargo fetch']],
]

/**
 * Returns the commands that prepare a fresh checkout, at most one for each programming language, or null if
 * there are none.
 */
export async function detectSetupScript(folder: string): Promise<string | null> {
  const files = new Set(await readdir(folder).catch(() => []))
  const commands = COMMANDS.flatMap((choices) => choices.find(([file]) => files.has(file))?.[1] ?? [])
  return commands.length > 0 ? commands.join('\n') : null
}
