/*
 * Puts an e-mail page in a simulated iPhone frame and drives it with numbered commands from a
 * panel of buttons. A button's command goes through `view.send` to the page, and messages that the
 * frame reports land in the traffic log beside it. Most buttons send fixed parameters built from
 * the sample mails, so a case can be repeated exactly. The panel is made before the frame because
 * the frame's stage holds it.
 */
import { mails } from '../content/mails.ts'
import { commandPanel, type PanelButton } from './commandPanel.ts'
import { divideRoom } from './divideRoom.ts'
import { openNativeFrame } from './nativeFrame.ts'
import { trafficLog } from './trafficLog.ts'

/**
 * The mail being answered, shared by the three reply commands, which add only their own
 * `replyContent` and options.
 */
const ANSWERED = {
  content: mails['Replies in replies'],
  replyHeader: 'From: Aiko Tanaka <aiko@example.com>\nSent: Tuesday, 9:14',
}

/** The e-mail page with a mailbox of difficult mails, as the native mail screen drives it. */
export function openEmailRoom(room: HTMLElement): () => void {
  const log = trafficLog()
  // Gives one button per sample mail, labelled with its key in `mails`, so a mail added there
  // turns up here by itself.
  const show = (mode: string) =>
    Object.entries(mails).map(
      ([label, content]): PanelButton => ({ label, cmdId: 2000, params: { content, mode } }),
    )
  // The callback reads `view`, which is assigned further down; that works because it runs only on
  // a press.
  const panel = commandPanel(
    {
      'Read a mail': show('read'),
      Write: [
        { label: 'A new mail', cmdId: 2000, params: { content: '', mode: 'edit' } },
        {
          label: 'A reply, with the caret in it',
          cmdId: 2003,
          params: { ...ANSWERED, replyContent: 'Thursday & Friday are fine.\n', needFocusCursor: true },
        },
        { label: 'A ready reply', cmdId: 2003, params: { ...ANSWERED, replyContent: 'Yes, gladly!' } },
        { label: 'Edit', cmdId: 2002, params: { mode: 'edit' } },
        { label: 'Read', cmdId: 2002, params: { mode: 'read' } },
        { label: 'Caret to the start', cmdId: 2008 },
        { label: 'Clear', cmdId: 2010 },
      ],
      Ask: [
        { label: 'HTML', cmdId: 2001 },
        { label: 'Text', cmdId: 2001, params: { type: 'text' } },
        {
          label: 'A reply as text',
          cmdId: 2004,
          params: { ...ANSWERED, replyContent: 'Yes.', type: 'text' },
        },
        { label: 'Caret top', cmdId: 2006 },
        { label: 'Report the caret', cmdId: 2007, params: { open: true } },
        { label: "Don't report it", cmdId: 2007, params: { open: false } },
      ],
    },
    (cmdId, params) => view.send(cmdId, params),
  )
  const view = openNativeFrame(divideRoom(room, [panel, log.element]), {
    page: 'email.html',
    device: 'iPhone',
    answers: {},
    onTraffic(direction, message) {
      log.add(direction, message)
      // Message 2005 is answered with the first sample mail. The answer goes out as 2000, which
      // doesn't meet this condition, so it can't set off another.
      if (message.cmdId === 2005) view.send(2000, { content: Object.values(mails)[0] })
    },
  })
  // The mail screen keeps its own margin around the page.
  view.frame.style.padding = '20px 16px'
  return view.close
}
