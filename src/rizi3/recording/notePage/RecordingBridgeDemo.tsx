import { useEffect, useState } from 'react'
import { openContainerChannel } from '../../shell/bus/containerChannel.ts'
import { createRemoteBridge, type RemoteBridge } from '../../shell/bus/remoteBridge.ts'
import { createSharedStateReader } from '../../shell/bus/sharedStateReader.ts'
import { getContainer, getSubAppName } from '../../shell/container.ts'
import { Button } from '../../ui/controls/Button.tsx'

const STATES: Record<string, readonly [label: string, color: string]> = {
  idle: ['未同步', '#9ca3af'],
  recording: ['录制中', '#f59e0b'],
  paused: ['已暂停', '#3b82f6'],
  stopped: ['已停止', '#6b7280'],
}

/** For developers of a host: both directions of the bridge to a recorder, by hand. */
export default function RecordingBridgeDemo() {
  const channelId = getSubAppName()
  const [log, setLog] = useState<string[]>([])
  const [state, setState] = useState('idle')
  const [isStopped, setStopped] = useState(false)
  const [bridge, setBridge] = useState<RemoteBridge | null>(null)
  const add = (line: string) => setLog(lines => [...lines, line])

  // biome-ignore lint/correctness/useExhaustiveDependencies: it only adds lines
  useEffect(() => {
    if (!channelId) return
    const channel = openContainerChannel(channelId)
    const opened = createRemoteBridge(channelId, channel)
    opened.implement({
      stop() {
        add('← host 调用 stop()，确认收到，回复完成')
        setStopped(true)
      },
    })
    const states = createSharedStateReader(opened)
    const look = () => setState(states.read('recordingState', 'idle'))
    const end = states.subscribe(look)
    look()
    setBridge(opened)
    return () => {
      end()
      opened.destroy()
      channel.close()
    }
  }, [channelId])
  // biome-ignore lint/correctness/useExhaustiveDependencies: it only adds lines
  useEffect(() => add(`← recordingState 变为 ${state}`), [state])

  if (!channelId || !bridge) return <p>本页面未被 host 挂载在容器内，无法建立 remote-bridge 通道</p>
  const { docLocalId, token, wsUrl } = (getContainer()?.props ?? {}) as Record<string, string | undefined>
  const shown = isStopped ? 'stopped' : state
  const [label, color] = STATES[shown] ?? STATES.idle
  const isPaused = shown === 'paused'

  /** The host may not implement it: then the message has at least arrived. */
  async function ask(line: string, method: string, parameter: string, describe: (answer: unknown) => string) {
    add(line)
    try {
      add(describe(await bridge!.call[method](parameter)))
    } catch (error) {
      add(`  失败（预期内：host 还没实现 ${method}）：${(error as Error).message}`)
    }
  }

  return (
    <main style={{ padding: 16, font: '14px / 1.6 var(--ui-font)', color: 'var(--ui-text)' }}>
      <h1 style={{ fontSize: 18 }}>orvik-recording-bridge demo（remote-bridge 版）</h1>
      <p>channel: {channelId}</p>
      <p>localId: {docLocalId || '（未传）'}</p>
      <p>token: {token ? `***${token.slice(-6)}` : '（未传）'}</p>
      <p>wsUrl: {wsUrl || '（未传，host 侧暂未接）'}</p>
      <p>
        recordingState（共享状态）：<strong style={{ color }}>{label}</strong>
        （createSharedStateReader 自动同步，不是自己点出来的）
      </p>
      <div style={{ display: 'flex', flexWrap: 'wrap', gap: 8 }}>
        <Button
          disabled={shown !== 'recording'}
          title={shown === 'recording' ? undefined : '只有录制中才能发送转录片段'}
          onClick={() =>
            ask(
              '→ call.onTranscript(...)',
              'onTranscript',
              `demo ${new Date().toLocaleTimeString()}`,
              () => '  host 已确认收到',
            )
          }
        >
          call.onTranscript(...){shown === 'recording' ? '' : '（需先进入 recording）'}
        </Button>
        <Button
          onClick={() =>
            ask(
              '→ call.getFile("/demo/from-sub-app.txt")',
              'getFile',
              '/demo/from-sub-app.txt',
              answer => `  拿到 Blob，大小 ${(answer as Blob | undefined)?.size} bytes`,
            )
          }
        >
          call.getFile(...)（向 host 请求文件）
        </Button>
        <Button
          disabled={shown === 'idle' || shown === 'stopped'}
          onClick={() => {
            const next = isPaused ? 'recording' : 'paused'
            add(`→ call.requestRecordingState(${next})（子应用内部触发，等 host 确认）`)
            bridge.call.requestRecordingState(next).catch(() => {})
          }}
        >
          call.requestRecordingState(...)（模拟子应用内部触发{isPaused ? '继续' : '暂停'}）
        </Button>
      </div>
      <ol style={{ maxHeight: 320, overflowY: 'auto' }}>
        {log.length
          ? // biome-ignore lint/suspicious/noArrayIndexKey: lines are only added at the end
            log.map((line, index) => <li key={index}>{line}</li>)
          : '暂无记录'}
      </ol>
    </main>
  )
}
