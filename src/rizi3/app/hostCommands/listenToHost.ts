import { OnToolbarBlockCommand } from './commands.ts'
import { OnHostEditable } from './editGrant.ts'
import { listenForQuestions } from './questions.ts'

/** Lets the host steer and read the open memo until the returned function is called. */
export function listenToHost(): () => void {
  const ends = [OnToolbarBlockCommand(), listenForQuestions(), OnHostEditable()]
  return () => {
    for (const end of ends) end()
  }
}
