import { useEffect, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { hostBus } from '../../src/rizi3/shell/bus/hostBus.ts'
import { HostPropsProvider } from '../../src/rizi3/shell/config/HostPropsProvider.tsx'
import { useHostProps } from '../../src/rizi3/shell/config/hostConfiguration.ts'
import { getContainer } from '../../src/rizi3/shell/container.ts'
import { useTranslate } from '../../src/rizi3/shell/i18n.ts'
import { showHostToast } from '../../src/rizi3/shell/services/hostToast.ts'
import { requestServer } from '../../src/rizi3/shell/services/requestServer.ts'
import { subscribeHostTokenPush, tokenRefresh } from '../../src/rizi3/shell/services/tokenRefresh.ts'
import { startHost } from '../../src/rizi3/shell/startHost.ts'
import { Button } from '../../src/rizi3/ui/controls/Button.tsx'
import { addStyles } from '../../src/rizi3/ui/styleRoot.ts'
import styles from './hostSide.css?inline'

addStyles(styles)
document.body.style.margin = '0'

/** Shows what a page of the editor knows of its host, with a button for each thing that it can ask. */
function HostSide() {
  const translate = useTranslate()
  const props = useHostProps()
  const [command, setCommand] = useState('')
  const [token, setToken] = useState('')
  const [answer, setAnswer] = useState('')

  useEffect(() => {
    const leave = [
      hostBus.on('toolbar.command.block', pressed => setCommand(JSON.stringify(pressed))),
      subscribeHostTokenPush(setToken),
    ]
    return () => leave.forEach(end => void end())
  }, [])

  const facts = {
    Memo: props?.docLocalId,
    Person: props?.userName,
    Text: translate('memo.meeting.summary.status.unknown'),
    Command: command,
    Token: token,
    Answer: answer,
  }
  const ask = async () =>
    setAnswer(JSON.stringify(await requestServer({ url: '/nothing/here', method: 'POST', data: {} })))

  return (
    <div className="host-side">
      <dl>
        {Object.entries(facts).map(([name, fact]) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd data-fact={name}>{fact || '–'}</dd>
          </div>
        ))}
      </dl>
      <div className="buttons">
        <Button onClick={() => showHostToast('Hello', 'success')}>Show a toast</Button>
        <Button onClick={async () => setToken((await tokenRefresh()) ?? 'refused')}>Renew the token</Button>
        <Button onClick={ask}>Ask the server</Button>
      </div>
    </div>
  )
}

startHost()
const place = document.createElement('div')
const parent = getContainer()?.shadowRoot ?? document.getElementById('root')!
parent.append(place)
createRoot(place).render(
  <HostPropsProvider>
    <HostSide />
  </HostPropsProvider>,
)
