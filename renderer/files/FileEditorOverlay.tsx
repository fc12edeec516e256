import { notBuiltView } from '../contracts/notBuilt.ts'

export const FileEditorOverlay = notBuiltView('file editor overlay')
