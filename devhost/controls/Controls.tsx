import { Check, ChevronDown, Copy, Ellipsis, Pencil, Plus, Trash2 } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { MEMO_ACTIONS } from '../../src/rizi3/editing/actions.ts'
import { Avatar } from '../../src/rizi3/ui/controls/Avatar.tsx'
import { AvatarStack } from '../../src/rizi3/ui/controls/AvatarStack.tsx'
import { BusyIndicator } from '../../src/rizi3/ui/controls/BusyIndicator.tsx'
import { Button } from '../../src/rizi3/ui/controls/Button.tsx'
import { ButtonGroup } from '../../src/rizi3/ui/controls/ButtonGroup.tsx'
import { Checkbox } from '../../src/rizi3/ui/controls/Checkbox.tsx'
import { IconButton } from '../../src/rizi3/ui/controls/IconButton.tsx'
import { Select } from '../../src/rizi3/ui/controls/Select.tsx'
import { Separator } from '../../src/rizi3/ui/controls/Separator.tsx'
import { Swatch, SwatchGrid } from '../../src/rizi3/ui/controls/Swatch.tsx'
import { TextField } from '../../src/rizi3/ui/controls/TextField.tsx'
import { Toolbar } from '../../src/rizi3/ui/controls/Toolbar.tsx'
import { Icon } from '../../src/rizi3/ui/Icon.tsx'
import { Menu } from '../../src/rizi3/ui/menu/Menu.tsx'
import { MenuContent } from '../../src/rizi3/ui/menu/MenuContent.tsx'
import { MenuEntry } from '../../src/rizi3/ui/menu/MenuEntry.tsx'
import { MenuGroup } from '../../src/rizi3/ui/menu/MenuGroup.tsx'
import { MenuItemCheck, MenuItemRadio } from '../../src/rizi3/ui/menu/MenuItemCheck.tsx'
import { Dialog } from '../../src/rizi3/ui/overlays/Dialog.tsx'
import { Popover } from '../../src/rizi3/ui/overlays/Popover.tsx'
import { showToast } from '../../src/rizi3/ui/overlays/showToast.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../src/rizi3/ui/overlays/Tooltip.tsx'
import { avatarOf, people } from '../people.ts'

/** Every control of the editor in every state. */
export function Controls() {
  return (
    <main className="controls">
      <Buttons />
      <IconButtons />
      <Toolbars />
      <Menus />
      <Popovers />
      <Dialogs />
      <Toasts />
      <Fields />
      <People />
      <Section title="Icons">
        <div className="icons">
          {Object.entries(MEMO_ACTIONS).map(([name, { icon }]) => (
            <Icon key={name} icon={icon} />
          ))}
        </div>
      </Section>
      <Section title="Busy">
        <BusyIndicator />
      </Section>
    </main>
  )
}

function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section>
      <h2>{title}</h2>
      {children}
    </section>
  )
}

function Buttons() {
  return (
    <Section title="Buttons">
      <div className="row">
        <Button data-style="primary">Share</Button>
        <Button>Rename</Button>
        <Button data-style="ghost">Cancel</Button>
        <Button className="is-destructive">Remove</Button>
        <Button data-style="primary" className="is-destructive">
          Delete memo
        </Button>
        <Button disabled>Rename</Button>
        <Button data-style="primary" disabled>
          Share
        </Button>
        <Button data-size="small">Small</Button>
        <Button>
          <Icon icon={Plus} /> 添加
        </Button>
      </div>
    </Section>
  )
}

function IconButtons() {
  const [isOn, setIsOn] = useState(true)
  return (
    <Section title="Icon buttons with tooltips">
      <Tooltip useDelayGroup delay={200} timeout={300} open={false}>
        <div className="row">
          <ButtonGroup orientation="horizontal" aria-label="Format">
            <IconButton icon={Pencil} label="Edit" shortcutKeys="mod+e" />
            <IconButton
              icon={Check}
              label="完成"
              data-active-state={isOn ? 'on' : 'off'}
              aria-pressed={isOn}
              onClick={() => setIsOn(!isOn)}
            />
            <Separator decorative />
            <IconButton icon={Copy} label="コピー" shortcutKeys="mod+shift+c" />
            <IconButton icon={Trash2} label="Delete" disabled />
            <IconButton icon={Trash2} label="Delete" className="is-destructive" />
          </ButtonGroup>
          <Tooltip arrow placement="right" delay={0}>
            <TooltipTrigger asChild>
              <Button data-size="small">With an arrow</Button>
            </TooltipTrigger>
            <TooltipContent>Stands beside its button</TooltipContent>
          </Tooltip>
        </div>
      </Tooltip>
    </Section>
  )
}

function Toolbars() {
  const [color, setColor] = useState<string | null>(null)
  const fills = [null, '#fbd9d7', '#fdecc8', '#fff3a3', '#d5efdd', '#d6e6f7', '#e8dcf5', '#e5e6e8']
  return (
    <Section title="Toolbar and colours">
      <Toolbar aria-label="Format">
        <IconButton icon={Pencil} label="Edit" />
        <IconButton icon={Copy} label="Copy" data-active-state="on" />
        <Separator decorative />
        <IconButton icon={Trash2} label="Delete" className="is-destructive" />
      </Toolbar>
      {(['text', 'background'] as const).map(kind => (
        <SwatchGrid key={kind} aria-label={kind}>
          {fills.map(fill => (
            <Swatch
              key={String(fill)}
              kind={kind}
              color={fill}
              label={fill ?? 'None'}
              selected={color === fill}
              onClick={() => setColor(fill)}
            />
          ))}
        </SwatchGrid>
      ))}
    </Section>
  )
}

function Menus() {
  const [isPinned, setIsPinned] = useState(true)
  const [width, setWidth] = useState('Normal')
  const [place, setPlace] = useState<DOMRect>()
  return (
    <Section title="Menus">
      <div className="row">
        <Menu trigger={<IconButton icon={Ellipsis} label="More" />}>
          <MenuContent>
            <MenuEntry onClick={() => showToast('Copied', 'success')}>
              <Icon icon={Copy} /> Copy link
            </MenuEntry>
            <MenuEntry disabled>
              <Icon icon={Pencil} /> Rename
            </MenuEntry>
            <Menu
              trigger={
                <MenuEntry>
                  <Icon icon={Plus} /> Insert
                </MenuEntry>
              }
            >
              <MenuContent>
                <MenuEntry>Table</MenuEntry>
                <MenuEntry>Image</MenuEntry>
                <Menu trigger={<MenuEntry>Chart</MenuEntry>}>
                  <MenuContent>
                    <MenuEntry>Bars</MenuEntry>
                    <MenuEntry>Lines</MenuEntry>
                  </MenuContent>
                </Menu>
              </MenuContent>
            </Menu>
            <Separator orientation="horizontal" />
            <MenuEntry className="is-destructive">
              <Icon icon={Trash2} /> Delete
            </MenuEntry>
          </MenuContent>
        </Menu>

        <Menu
          trigger={
            <Button>
              View <Icon icon={ChevronDown} size={16} />
            </Button>
          }
        >
          <MenuContent>
            <MenuItemCheck checked={isPinned} preventClose onClick={() => setIsPinned(!isPinned)}>
              Pin to the top
            </MenuItemCheck>
            <MenuGroup label="Page width">
              {['Normal', 'Wide', 'Full'].map(each => (
                <MenuItemRadio key={each} checked={each === width} onClick={() => setWidth(each)}>
                  {each}
                </MenuItemRadio>
              ))}
            </MenuGroup>
          </MenuContent>
        </Menu>

        <Menu trigger={<Button>Long menu</Button>}>
          <MenuContent>
            {['Team', 'Guests', 'Others'].map(group => (
              <MenuGroup key={group} label={group}>
                {people.map(person => (
                  <MenuEntry key={person.userId}>
                    <Avatar
                      name={person.name}
                      src={avatarOf(person)}
                      color={person.color}
                      size={22}
                      decorative
                    />
                    {person.name}
                  </MenuEntry>
                ))}
              </MenuGroup>
            ))}
          </MenuContent>
        </Menu>

        <Button
          onContextMenu={event => {
            event.preventDefault()
            setPlace(new DOMRect(event.clientX, event.clientY, 0, 0))
          }}
        >
          Right click
        </Button>
        <Menu
          open={!!place}
          onOpenChange={open => open || setPlace(undefined)}
          anchor={place && { getBoundingClientRect: () => place }}
        >
          <MenuContent aria-label="Here">
            <MenuEntry>Add a comment here</MenuEntry>
            <MenuEntry>Paste</MenuEntry>
          </MenuContent>
        </Menu>
      </div>
    </Section>
  )
}

function Popovers() {
  const [color, setColor] = useState(people[0].color)
  return (
    <Section title="Popovers">
      <div className="row">
        <Popover trigger={<Button>Link</Button>} label="Link">
          {close => (
            <form
              className="controls-form"
              onSubmit={event => {
                event.preventDefault()
                close()
              }}
            >
              <TextField label="Text" placeholder="Text to show" />
              <TextField label="Address" type="url" placeholder="https://" />
              <Button type="submit" data-style="primary">
                Done
              </Button>
            </form>
          )}
        </Popover>
        <Popover trigger={<Button>Colour</Button>} label="Colour" placement="bottom">
          {close => (
            <div className="controls-swatches">
              {people.map(person => (
                <button
                  key={person.color}
                  type="button"
                  aria-label={person.color}
                  aria-pressed={person.color === color}
                  style={{ background: person.color }}
                  onClick={() => {
                    setColor(person.color)
                    close()
                  }}
                />
              ))}
            </div>
          )}
        </Popover>
        <span style={{ color }}>Text in the chosen colour</span>
      </div>
    </Section>
  )
}

function Dialogs() {
  const [open, setOpen] = useState<'ask' | 'form' | 'must'>()
  const close = () => setOpen(undefined)
  return (
    <Section title="Dialogs">
      <div className="row">
        <Button onClick={() => setOpen('ask')}>Ask</Button>
        <Button onClick={() => setOpen('form')}>Form</Button>
        <Button onClick={() => setOpen('must')}>Must be answered</Button>
      </div>
      <Dialog
        open={open === 'ask'}
        onClose={close}
        title="Delete this table?"
        actions={
          <>
            <Button onClick={close}>Cancel</Button>
            <Button data-style="primary" className="is-destructive" onClick={close}>
              Delete
            </Button>
          </>
        }
      >
        Its 248 rows go with it. You can bring it back from the trash for 30 days.
      </Dialog>
      <Dialog
        open={open === 'form'}
        onClose={close}
        title="新建视图"
        actions={
          <Button data-style="primary" onClick={close}>
            完成
          </Button>
        }
      >
        <div className="controls-form">
          <TextField label="名称" defaultValue="本周" />
          <Select label="排序">
            <option>截止日期</option>
            <option>负责人</option>
          </Select>
          <Menu trigger={<Button>负责人</Button>}>
            <MenuContent>
              {people.slice(0, 5).map(person => (
                <MenuEntry key={person.userId}>{person.name}</MenuEntry>
              ))}
            </MenuContent>
          </Menu>
        </div>
      </Dialog>
      <Dialog
        open={open === 'must'}
        title="新しいバージョンが必要です"
        actions={
          <Button data-style="primary" onClick={close}>
            続ける
          </Button>
        }
      >
        <Checkbox type="radio" name="choice" defaultChecked>
          このメモだけ更新する
        </Checkbox>
        <Checkbox type="radio" name="choice">
          すべてのメモを更新する
        </Checkbox>
      </Dialog>
    </Section>
  )
}

function Toasts() {
  return (
    <Section title="Toasts">
      <div className="row">
        <Button onClick={() => showToast('Saved a copy')}>Info</Button>
        <Button onClick={() => showToast('已复制', 'success')}>Success</Button>
        <Button
          onClick={() =>
            showToast('The image could not be uploaded. Check the connection and try again.', 'error')
          }
        >
          Error
        </Button>
      </div>
    </Section>
  )
}

function Fields() {
  return (
    <Section title="Fields">
      <div className="fields">
        <TextField label="Name" defaultValue="Weekly plan" />
        <TextField label="検索" hideLabel type="search" placeholder="検索" />
        <TextField label="Address" defaultValue="exam ple.com" error="This is not an address." />
        <TextField label="Name" defaultValue="Weekly plan" disabled />
        <Select label="Sort by">
          <option>Due date</option>
          <option>Owner</option>
        </Select>
        <div>
          <Checkbox defaultChecked>Show comments</Checkbox>
          <Checkbox>显示已解决的评论</Checkbox>
          <Checkbox disabled>Not now</Checkbox>
        </div>
        <div role="radiogroup" aria-label="Scope">
          <Checkbox type="radio" name="scope" defaultChecked>
            This memo
          </Checkbox>
          <Checkbox type="radio" name="scope">
            All memos
          </Checkbox>
        </div>
      </div>
    </Section>
  )
}

function People() {
  return (
    <Section title="Avatars">
      <div className="row">
        {people.slice(0, 3).map(person => (
          <Avatar key={person.userId} name={person.name} src={avatarOf(person)} color={person.color} />
        ))}
        {people.map(person => (
          <Avatar key={person.userId} name={person.name} color={person.color} size={36} />
        ))}
        <Avatar name="Anna Lindqvist" src="data:," size={36} />
        <Avatar size={36} />
        <AvatarStack users={people.map(({ userId, name }) => ({ userId, name }))} total={20} />
      </div>
    </Section>
  )
}
