import { notBuiltView } from '../contracts/notBuilt.ts'

export const FileEditorPanel = notBuiltView('file editor panel')
