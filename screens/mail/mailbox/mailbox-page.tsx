/*
 * Draws the mail workspace of a doctor or of the practice: a sidebar, a message list, and a pane
 * that shows or edits one message. What is chosen, searched, opened and composed lives in a mail
 * session, and the rows live in a list store that the session hands out for the current folders,
 * query and filters. Handlers write into the session, and the next render derives the list and the
 * pane from it. While the page is mounted, back-end events make the current store read its flags
 * or first pages again. An open compose goes through leaveCompose before another takes its place,
 * so the order of calls in the handlers matters.
 */
import { Alert, Button, Group } from '@mantine/core';
import { useDebouncedValue } from '@mantine/hooks';
import { IconPencil } from '@tabler/icons-react';
import type { TFunction } from 'i18next';
import { type ReactNode, use, useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { Link, useLocation, useNavigate } from 'react-router';
import type { Change } from '#backend/core/events.ts';
import { onBackEndEvent } from '../../data/bridge.ts';
import { notifyError } from '../../data/notifications.ts';
import { useSlice } from '../../data/observable.ts';
import { makeRequest } from '../../data/operations.ts';
import { useInstallation } from '../../shell/context.ts';
import { WorkspacePage } from '../../ui/pages/layouts.tsx';
import { Answered, Empty, type QueryState } from '../../ui/pages/states.tsx';
import { type Compose, composeFrom, composeTo, newCompose } from '../compose/compose.ts';
import { ComposeEditor } from '../compose/compose-editor.tsx';
import { leaveCompose, takeUp } from '../compose/submit.ts';
import { CorrespondenceTabs } from '../correspondence.tsx';
import { MailFailure } from '../failure.tsx';
import { subjectOf } from '../format.ts';
import { MessageViewer } from '../message/message-viewer.tsx';
import {
  type MailScope,
  ScopeContext,
  useDoctorOfScope,
  useDoctorScope,
  usePracticeScope,
} from '../scope.ts';
import { AccountsButton } from '../sending/sender-notice.tsx';
import { type MessageActions, messageActions } from './actions.ts';
import { archive, boxOf, folderOf, listedFolders, partsOf, useMailFolders } from './folders.ts';
import { type ListPart, type MessageListStore, type MessageRow, messageKey } from './list-store.ts';
import classes from './mailbox.module.css';
import { MessageList } from './message-list.tsx';
import { ALL_BOXES, type Aside, useMailSession } from './session.ts';
import { MailSidebar } from './sidebar.tsx';

export const DoctorMailboxPage = () => <MailboxPage scope={useDoctorScope()} />;
export const PracticeMailboxPage = () => <MailboxPage scope={usePracticeScope()} />;

function MailboxPage({ scope }: { scope: QueryState<MailScope> }) {
  const { t } = useTranslation();
  // Built before the branch so that the tabs stand on the page with or without a mailbox. Boolean
  // turns a length of 0 into false, because React would print the number.
  const actions = (
    <>
      <CorrespondenceTabs scope={useInstallation().doctor ? 'doctor' : 'practice'} />
      {Boolean(scope.data?.hiddenPracticeEmails.length) && (
        <Button
          component={Link}
          to="/practice/mail"
          variant="subtle"
          title={scope.data?.hiddenPracticeEmails.join(', ')}
        >
          {t('mail.practiceTitle', 'E-mails du cabinet')}
        </Button>
      )}
    </>
  );
  // Mailboxes is mounted only with at least one source. It counts on that when it falls back to
  // the first source as the sender.
  if (scope.data?.sources.length)
    return (
      <ScopeContext value={scope.data}>
        <Mailboxes actions={actions} />
      </ScopeContext>
    );
  // This branch also runs while the scope has no data yet. The empty text therefore sits inside
  // Answered, which gets the whole query state and not just its data.
  return (
    <WorkspacePage actions={actions}>
      <Answered by={scope}>
        {() => (
          <Empty action={<AccountsButton />}>
            {t('emailSettingsPage.noAccounts', 'Aucune boîte n’est encore reliée.')}
          </Empty>
        )}
      </Answered>
    </WorkspacePage>
  );
}

/** Three columns: mailboxes and folders, the list, and the message that is read or written. */
function Mailboxes({ actions: pageActions }: { actions: ReactNode }) {
  const { t } = useTranslation();
  const { doctor, sources, unreachable } = use(ScopeContext);
  const doctorName = useDoctorOfScope();
  const session = useMailSession(doctor);
  // The slice is the whole state, so any change in the session draws the page again.
  const state = useSlice(session, (all) => all);
  const boxes = useMailFolders(sources);
  // A box key that matches no source leaves this undefined, and then all boxes are shown together.
  const chosen = boxes.find(({ source }) => source.key === state.box);
  const shown = chosen ? [chosen] : boxes;
  // The list waits until the trimmed text has rested for 300 ms, while the search field itself
  // follows each keystroke from the session.
  const [query] = useDebouncedValue(state.query.trim(), 300);
  // A search leaves the chosen folder unless the session says to stay in it. The parts are then
  // asked for with null as the folder, and the sidebar marks none as active.
  const isWideSearch = Boolean(query) && !state.searchesFolder;
  const { unread, flagged } = state.filters;
  // This runs on each render. The effects that load and scroll depend on the identity of the
  // store, so an unchanged spec has to give the same object, or each render would start loading
  // again.
  const list = session.listOf({
    parts: partsOf(shown, isWideSearch ? null : state.folder),
    query,
    unread,
    flagged,
  });
  useCurrentList(list);
  const rows = useSlice(list, (all) => all.rows);
  // These follow the order of the list and not the order of the clicks. A selected key whose row
  // has left the list is not counted, so two keys with one row left do not bring up the buttons
  // for several messages.
  const selected = rows.filter(({ key }) => state.selected.includes(key));
  const actions = messageActions(session, list, boxes);
  // A ref is enough, because canDrop and onDrop read it when they are called, and starting a drag
  // need not draw the page again.
  const dragged = useRef<MessageRow[]>([]);

  // leaveCompose comes first, since it has to find the old compose still in the session. The
  // failure of an earlier send is cleared along with it.
  function write(compose: Compose) {
    leaveCompose(session);
    session.set({ compose, sendFailure: null });
  }
  // A chosen box is the sender even if its account cannot send. With all boxes shown, the first
  // that can send is taken, and failing that the first source.
  const sender = chosen?.source ?? sources.find(({ account }) => account.canSend) ?? sources[0]!;
  useMailTo(({ to, doctorCode }) => {
    // The practice's account is passed over here, so the message starts from the named doctor's
    // own mailbox, or from the default sender if none matches.
    const own = sources.find((source) => source.doctor === doctorCode && !source.account.isPractice);
    write({ ...newCompose(own ?? sender), to });
  });

  async function open(row: MessageRow) {
    const isDraftOf = ({ draft }: Compose) => draft && messageKey(draft.doctor, draft.ref) === row.key;
    // Leaving would store the open draft under a new id, and this row would be gone.
    if (state.compose && isDraftOf(state.compose)) return;
    // The version set aside is taken up instead of the stored row, so that the draft does not open
    // from its older text.
    const newer = state.aside.find(({ compose }) => isDraftOf(compose));
    if (newer) return takeUp(session, newer);
    leaveCompose(session);
    // The flag alone does not decide: a row in a folder with the drafts role also opens in the
    // editor.
    const isDraft = row.draft || folderOf(boxes, row)?.role === 'drafts';
    // The selection is set before the request, because it is what the answer is checked against
    // below. A draft leaves `opened` empty, so it does not show in the viewer while it loads.
    session.set({ selected: [row.key], opened: isDraft ? null : row });
    if (!isDraft) return;
    const { message } = await makeRequest('mail-message', { ref: row.ref }, row.doctor);
    // `state` is the snapshot of the render that was clicked, so the live session is asked. If
    // draft A is still loading when row B is clicked, the selection starts with B and the answer
    // for A is dropped.
    if (session.state.selected[0] === row.key)
      write(composeFrom('draft', message, boxOf(boxes, row)!.source));
  }
  // The row in the list wins, since it carries the latest flags. The kept copy steps in when the
  // row is no longer listed, so the message being read stays open.
  const opened = state.opened && (rows.find(({ key }) => key === state.opened?.key) ?? state.opened);
  const openedBox = opened && boxOf(boxes, opened);
  // Without a `box` in the changes, the session keeps the one it has. Query, selection and opened
  // message belong to the old folder and are cleared, while an open compose stays.
  const choose = (changes: { box?: string; folder: string }) =>
    session.set({ ...changes, query: '', selected: [], opened: null });

  return (
    <WorkspacePage
      actions={pageActions}
      mainAction={
        <Button
          variant={state.compose ? 'default' : 'filled'}
          leftSection={<IconPencil size={16} />}
          onClick={() => write(newCompose(sender))}
        >
          {t('mail.newMessage', 'Nouveau message')}
        </Button>
      }
    >
      {unreachable.length > 0 && (
        <Alert color="yellow" mb="sm">
          {t('mail.unreachable', 'Boîtes injoignables : {{names}}', {
            names: unreachable.map(doctorName).join(', '),
          })}
        </Alert>
      )}
      {state.aside.map(
        (each) =>
          (each.hasFailed || each.isSending) && (
            <Alert key={each.compose.id} color={each.hasFailed ? 'red' : 'gray'} mb="sm">
              <Group justify="space-between">
                {asideText(each, t)}
                {each.hasFailed && (
                  <Button size="xs" variant="default" onClick={() => takeUp(session, each)}>
                    {t('mail.takeUp', 'Reprendre')}
                  </Button>
                )}
              </Group>
            </Alert>
          ),
      )}
      <div className={classes.columns} data-fills-page>
        <MailSidebar
          boxKey={chosen?.source.key ?? (sources.length > 1 ? ALL_BOXES : sender.key)}
          folders={listedFolders(shown)}
          activeFolder={isWideSearch ? null : state.folder}
          onSelectBox={(box) => choose({ box, folder: 'inbox' })}
          onSelectFolder={(folder) => choose({ folder })}
          canDrop={(folder) => actions.canMove(dragged.current, folder)}
          onDrop={(folder) => actions.move(dragged.current, folder)}
        />
        <MessageList
          {...{ session, list, actions, isWideSearch }}
          boxes={shown}
          onOpen={(row) => open(row).catch(notifyError)}
          onDrag={(some) => {
            // The list passes an empty array when the drag ends, which clears the rows for the
            // sidebar.
            dragged.current = some;
          }}
        >
          {shown.map(
            ({ source, error, retry }) =>
              error && (
                <MailFailure key={source.key} title={source.account.email} {...{ error, retry }}>
                  <AccountsButton />
                </MailFailure>
              ),
          )}
        </MessageList>
        <section className={classes.pane} aria-label={t('mail.body', 'Message')}>
          {state.compose ? (
            <ComposeEditor key={state.compose.id} session={session} compose={state.compose} />
          ) : selected.length > 1 ? (
            <Selection rows={selected} actions={actions} />
          ) : opened && openedBox ? (
            <MessageViewer
              key={opened.key}
              {...{ session, actions }}
              row={opened}
              moveTargets={(openedBox.folders ?? []).filter((folder) => actions.canMove([opened], folder))}
              onReply={(mode, message) => write(composeFrom(mode, message, openedBox.source))}
              onMailTo={(link) => write(composeTo(link, openedBox.source))}
            />
          ) : (
            <Empty>{t('mail.selectMessage', 'Choisissez un message.')}</Empty>
          )}
        </section>
      </div>
    </WorkspacePage>
  );
}

/**
 * The page calls this only for a message that has failed or is being sent. One that is not being
 * sent has therefore failed, and its text speaks of the draft.
 */
function asideText({ compose, isSending, hasFailed }: Aside, t: TFunction): string {
  const subject = subjectOf(compose);
  if (!isSending)
    return t(
      'mail.asideNotSaved',
      'Le message « {{subject}} » n’est pas encore dans les brouillons. Reprenez-le pour l’envoyer ou le garder.',
      { subject },
    );
  // Both flags can be set at once. The text then says only that the sending is not confirmed, not
  // that the message did not leave.
  return hasFailed
    ? t('mail.asideNotSent', 'L’envoi de « {{subject}} » n’est pas confirmé.', { subject })
    : t('mail.asideSending', '« {{subject}} » est en cours d’envoi…', { subject });
}

/**
 * Takes the pane when more than one selected row is in the list and nothing is being composed.
 * Each button acts on all the rows, and archiving is offered only if canMove accepts them
 * together.
 */
function Selection({ rows, actions }: { rows: MessageRow[]; actions: MessageActions }) {
  const { t } = useTranslation();
  const buttons = (
    <Group justify="center" gap="sm">
      <Button variant="default" onClick={() => actions.setFlags(rows, { seen: true })}>
        {t('mail.markRead', 'Marquer comme lu')}
      </Button>
      <Button variant="default" onClick={() => actions.setFlags(rows, { seen: false })}>
        {t('mail.markUnread', 'Marquer comme non lu')}
      </Button>
      {actions.canMove(rows, archive) && (
        <Button variant="default" onClick={() => actions.move(rows, archive)}>
          {t('mail.archive', 'Archiver')}
        </Button>
      )}
      <Button variant="default" onClick={() => actions.remove(rows)}>
        {t('mail.delete', 'Supprimer')}
      </Button>
    </Group>
  );
  return (
    <Empty action={buttons}>{t('mail.selected', '{{n}} messages sélectionnés', { n: rows.length })}</Empty>
  );
}

/** Loads the list, and follows the mailboxes' changes while the page is open. */
function useCurrentList(list: MessageListStore): void {
  useEffect(() => {
    // A refresh reads only the first page of each part, so the flags of older rows need syncFlags.
    // If only flags changed and the list has no flag filter, no row can come in and the refresh is
    // left out.
    function catchUp(matches?: (part: ListPart) => boolean, flagsOnly = false) {
      void list.syncFlags(matches);
      // Under a filter, a changed flag can bring a row in.
      if (!flagsOnly || list.spec.unread || list.spec.flagged) void list.refresh(matches);
    }
    // A new store has no rows, so syncFlags asks for nothing and the refresh brings the first
    // page. A store that already holds rows goes on showing them while both run.
    catchUp();
    const subscriptions = [
      onBackEndEvent('reconnected', () => catchUp()),
      onBackEndEvent<Change<'mail'>>('change', ({ kind, doctor, scope }) => {
        if (kind !== 'mail') return;
        // A change without an account compares the part's account with itself, which is always
        // true, so all accounts of that doctor are read again.
        catchUp(
          (part) => part.doctor === doctor && part.accountId === (scope?.accountId ?? part.accountId),
          scope?.flagsOnly,
        );
      }),
    ];
    // Another list runs this before it subscribes anew, so events do not reach the store that was
    // left.
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe();
    };
  }, [list]);
}

/** Another page starts a message by navigating here with the state `{ mailTo: { to, doctorCode } }`. */
function useMailTo(start: (mailTo: { to: string; doctorCode?: string }) => void): void {
  const { state, pathname } = useLocation();
  const navigate = useNavigate();
  // Navigating to the same path with `replace` drops the state from the history entry, so coming
  // back to it does not start the message again. The effect then runs once more and ends at the
  // first check.
  useEffect(() => {
    if (!state?.mailTo?.to) return;
    start(state.mailTo);
    void navigate(pathname, { replace: true });
  }, [state]);
}
