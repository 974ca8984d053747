import type { QuickMessageConversation } from '@quillmere/domain/cloud-records'
import ChevronLeft from 'lucide-solid/icons/chevron-left'
import ChevronRight from 'lucide-solid/icons/chevron-right'
import Plus from 'lucide-solid/icons/plus'
import { type Accessor, Match, onMount, Show, Switch } from 'solid-js'
import { t } from '../text/t.ts'
import { keepFocusThroughMoves } from '../ui/focus.ts'
import { ForRecords } from '../ui/for-records.tsx'
import { shortLabel } from '../ui/labels.ts'
import { RefreshButton } from '../ui/list-search.tsx'
import { LoadingCards } from '../ui/list-states.tsx'
import { rovingFocus } from '../ui/roving-focus.ts'
import { RowsInView } from '../ui/rows-in-view.tsx'
import type { QuickMessageController } from './controller.ts'
import { ConversationRow, chatTitle } from './conversation-row.tsx'
import '../shell/panel-footer.css'
import '../ui/card.css'
import '../ui/collapsed-tokens.css'
import './sidebar.css'

const ROW_PX = 34

interface SidebarProps {
  chats: QuickMessageController
  collapsed: boolean
  onToggle: () => void
  onNewConversation: () => void
}

/** The list of the user's chats. When it is collapsed, only a narrow strip with short labels remains. */
export function Sidebar(props: SidebarProps) {
  const { chats } = props
  keepFocusThroughMoves(chats.conversations)
  const toggleLabel = () => t(props.collapsed ? 'quickMessageExpandSidebar' : 'quickMessageCollapseSidebar')
  return (
    <aside class="pane chat-sidebar" classList={{ collapsed: props.collapsed }}>
      <Show when={!props.collapsed} fallback={<ConversationStrip {...props} />}>
        <header class="bar">
          <h2 class="cut">{t('quickMessage')}</h2>
          <NewConversationButton class="icon-button" onPress={props.onNewConversation} />
        </header>
        <div class="bar chat-history-label">
          <span class="cut">{t('quickMessageHistory')}</span>
          <RefreshButton
            label={t('quickMessageRefreshConversations')}
            loading={chats.refreshingConversations()}
            onRefresh={() => void chats.refreshConversations()}
          />
        </div>
        <ConversationList chats={chats} />
      </Show>
      <footer class="panel-footer">
        <button
          type="button"
          class="icon-button collapse"
          title={toggleLabel()}
          aria-label={toggleLabel()}
          aria-expanded={!props.collapsed}
          onClick={() => props.onToggle()}
        >
          <Show when={props.collapsed} fallback={<ChevronLeft size={16} />}>
            <ChevronRight size={16} />
          </Show>
        </button>
      </footer>
    </aside>
  )
}

const NewConversationButton = (props: { class: string; onPress: () => void }) => (
  <button
    type="button"
    class={props.class}
    title={t('quickMessageNewConversation')}
    aria-label={t('quickMessageNewConversation')}
    onClick={() => props.onPress()}
  >
    <Plus size={16} />
  </button>
)

function ConversationList({ chats }: { chats: QuickMessageController }) {
  let list!: HTMLUListElement
  const isWaiting = () => !chats.isLoaded() || chats.refreshingConversations()
  onMount(() => rovingFocus(list, '.chat-row'))
  return (
    <ul ref={list} class="chat-list">
      <RowsInView each={chats.conversations()} scroller={() => list} estimate={ROW_PX} spacer="li">
        {(conversation, position) => (
          <ConversationRow chats={chats} conversation={conversation()} position={position()} />
        )}
      </RowsInView>
      <Show when={!chats.conversations().length}>
        <li>
          <Switch>
            <Match when={isWaiting()}>
              <LoadingCards />
            </Match>
            {/* If loading has failed, the page does not know whether there are chats. So do not say that there are
                none. */}
            <Match when={!chats.error()}>
              <p class="list-empty">{t('quickMessageEmpty')}</p>
            </Match>
          </Switch>
        </li>
      </Show>
    </ul>
  )
}

const ConversationStrip = (props: SidebarProps) => (
  <nav
    ref={(tokens) => rovingFocus(tokens, 'button')}
    class="collapsed-tokens"
    aria-label={t('quickMessageHistory')}
  >
    <NewConversationButton class="collapsed-token" onPress={props.onNewConversation} />
    <ForRecords each={props.chats.conversations()}>
      {(conversation) => <ConversationToken chats={props.chats} conversation={conversation} />}
    </ForRecords>
  </nav>
)

function ConversationToken(props: {
  chats: QuickMessageController
  conversation: Accessor<QuickMessageConversation>
}) {
  const { chats, conversation } = props
  const { id } = conversation()
  return (
    <button
      type="button"
      class="collapsed-token"
      classList={{
        active: chats.activeConversationId() === id,
        'is-top': chats.isConversationPinned(id),
        'has-task-attention': chats.hasCompletedConversationNotice(id),
      }}
      aria-current={chats.activeConversationId() === id}
      title={chatTitle(conversation())}
      aria-label={chatTitle(conversation())}
      onClick={() => chats.selectConversation(id)}
    >
      {shortLabel(chatTitle(conversation()))}
      <Show when={chats.hasCompletedConversationNotice(id)}>
        <span class="dot attention-dot chat-notice" aria-hidden="true" />
      </Show>
    </button>
  )
}
