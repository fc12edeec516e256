import { notBuiltScreen } from '../frame/notBuiltScreen.tsx'

export const FileEditorOverlay = notBuiltScreen('file editor overlay')
