import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/*
 * Startup files that make a shell mark the end of its prompt (OSC 133;B) and report its folder (OSC 7).
 * Clients can then tell when a new shell is ready for a command, and resolve relative paths in its output.
 * The user's own startup files are still loaded.
 */

const MARK = String.raw`\e]133;B\a`
const TELL_FOLDER = String.raw`printf '\e]7;file://%s\a' "${'$'}{PWD//\%/%25}"`

const BASH_START = String.raw`[ -f ~/.bashrc ] && . ~/.bashrc
__quorvane_mark_prompt() {
  ${TELL_FOLDER}
  case "$PS1" in
    *'133;B'*) ;;
    *) PS1="$PS1\[${MARK}\]" ;;
  esac
}
case "$(declare -p PROMPT_COMMAND 2>/dev/null)" in
  'declare -a'*) PROMPT_COMMAND+=(__quorvane_mark_prompt) ;;
  *) PROMPT_COMMAND="$PROMPT_COMMAND"$'\n'__quorvane_mark_prompt ;;
esac
`

/** The first file that zsh reads. It restores the user's `ZDOTDIR`, from which zsh then reads all others. */
const ZSH_START = String.raw`if [[ -n $QUORVANE_ZDOTDIR ]]; then ZDOTDIR=$QUORVANE_ZDOTDIR; else unset ZDOTDIR; fi
unset QUORVANE_ZDOTDIR
[[ -f "${'$'}{ZDOTDIR:-$HOME}/.zshenv" ]] && source "${'$'}{ZDOTDIR:-$HOME}/.zshenv"
__quorvane_mark_prompt() { ${TELL_FOLDER}; [[ $PS1 == *'133;B'* ]] || PS1=$PS1$'%{${MARK}%}' }
typeset -ga precmd_functions
precmd_functions+=(__quorvane_mark_prompt)
`

export type ShellIntegration = { bashStart: string; zshFolder: string }

export function writeShellIntegration(folder: string): ShellIntegration {
  const zshFolder = join(folder, 'zsh')
  const bashStart = join(folder, 'bashrc')
  mkdirSync(zshFolder, { recursive: true })
  writeFileSync(bashStart, BASH_START)
  writeFileSync(join(zshFolder, '.zshenv'), ZSH_START)
  return { bashStart, zshFolder }
}
