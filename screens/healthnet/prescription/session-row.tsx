/*
 * Draws one session as a table row that switches between plain text and fields. Whether it is
 * edited is decided by the parent: the row only asks for a change through onEdit, by a click, its
 * pencil button or Escape. Each field stores its own change at once through the same update
 * action, so there is no save button for the row. Whether a session is billed, and whether its
 * course is open or refused, decides which buttons appear and what the billing column says.
 */
import { ActionIcon, Anchor, Badge, Group, Select, Table, Text } from '@mantine/core';
import { IconCheck, IconPencil, IconTrash } from '@tabler/icons-react';
import { type KeyboardEvent, type MouseEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import type { HealthNetConfig } from '#shared/healthnet/config.ts';
import type { CourseState } from '#shared/healthnet/course-state.ts';
import { isRefusedCourse } from '#shared/healthnet/course-state.ts';
import type { HealthNetSession, OrdonnanceRecord } from '#shared/healthnet/records.ts';
import type { SessionFlag } from '#shared/healthnet/sessions.ts';
import type { Cents } from '#shared/money.ts';
import { shownAmount } from '../../billing/history/amounts.ts';
import { useAction } from '../../data/operations.ts';
import { type Text as ScreenText, text } from '../../data/text.ts';
import { AmountField } from '../../ui/forms/amount-field.tsx';
import { DateField } from '../../ui/forms/date-field.tsx';
import { openHealthNetModal } from '../modals.ts';

interface Props {
  course: OrdonnanceRecord;
  session: HealthNetSession;
  state: CourseState;
  config: HealthNetConfig;
  /**
   * This and hasParts are decided for the whole table, because the cells of a row must match the
   * columns of the head.
   */
  hasPlaces: boolean;
  hasParts: boolean;
  /**
   * Anything but a number is shown as a dash, such as while the prices are not there yet. A part
   * of 0 is a number and is shown as an amount.
   */
  part: Cents | null | undefined;
  flags: readonly SessionFlag[];
  isEdited: boolean;
  onEdit(isEdited: boolean): void;
}

/**
 * Being a Record over SessionFlag, this fails to compile when a flag is added without a text.
 */
const flagTexts: Record<SessionFlag, ScreenText> = {
  future: text('healthNet.sessionFlag.future', 'Date dans le futur'),
  outOfTitle: text('healthNet.sessionFlag.outOfTitle', 'Hors de la validité du titre'),
  twoSameDay: text('healthNet.sessionFlag.twoSameDay', 'Deux séances le même jour'),
  order: text('healthNet.sessionFlag.order', 'Avant l’acte précédent'),
};

export function SessionRow(props: Props) {
  const { course, session, state, config, hasPlaces, hasParts, part, flags, isEdited, onEdit } = props;
  const { t } = useTranslation();
  // Shared by the date, the place and the amount. Each sends the id with just the one value that
  // changed.
  const update = useAction('update-healthnet-session');
  const remove = useAction('delete-healthnet-session');
  const { id, date, acte, lieu, isIndemnity, memoId, privateInvoiceId } = session;
  // A memo or a private invoice locks the row: neither the edit button nor the delete button is
  // then offered.
  const isBilled = !!memoId || !!privateInvoiceId;
  const isRefused = isRefusedCourse(course);
  // Deleting is allowed more widely than editing: a session that isn't billed can also be deleted
  // when its course is refused, even if the course is no longer open.
  const canEdit = !isBilled && state.isOpen;
  // The fields and buttons of the row, and the calendar and the list that they open, have clicks of their own.
  const toggle = ({ target, currentTarget }: MouseEvent<HTMLElement>) => {
    // React passes events up through portals, so a click in an opened calendar or list reaches
    // this handler although its element lies outside the row in the DOM. The contains test filters
    // those out, and closest then filters the controls inside the row.
    const isOfRow = currentTarget.contains(target as Node);
    if (isOfRow && !(target as Element).closest('button, a, input')) onEdit(!isEdited);
  };
  // The focus goes back to the edit button, since the field that had it disappears. currentTarget
  // is taken out of the event here because React clears it once the handler is over, before the
  // timeout runs. The fields carry data-mantine-stop-propagation so that a surrounding Mantine
  // dialog doesn't close on the same Escape.
  const endOnEscape = ({ key, currentTarget }: KeyboardEvent<HTMLElement>) => {
    if (key !== 'Escape' || !isEdited) return;
    onEdit(false);
    // Later, so that leaving the field doesn't store what was typed.
    setTimeout(() => currentTarget.querySelector<HTMLElement>('[data-edit]')?.focus());
  };
  return (
    <Table.Tr
      onKeyDown={endOnEscape}
      bg={flags.length ? 'var(--mantine-color-red-light)' : undefined}
      style={canEdit ? { cursor: 'pointer' } : undefined}
      onClick={canEdit ? toggle : undefined}
    >
      <Table.Td>
        {isEdited ? (
          <DateField
            aria-label={t('healthNet.sessions.date', 'Date')}
            autoFocus
            data-mantine-stop-propagation
            means="last"
            value={date}
            onChange={(day) => day && update.mutate({ id, date: day })}
          />
        ) : (
          printedDay(date)
        )}
        {flags.map((flag) => (
          <Text key={flag} size="sm" c="var(--mantine-color-error)">
            {t(flagTexts[flag].key, flagTexts[flag].french)}
          </Text>
        ))}
      </Table.Td>
      <Table.Td fw={600} title={config.labels[isIndemnity ? 'indemnities' : 'acts'][acte]}>
        {acte}
      </Table.Td>
      {hasPlaces && (
        <Table.Td>
          {!isIndemnity &&
            (isEdited ? (
              <Select
                aria-label={t('healthNet.sessions.place', 'Lieu')}
                data-mantine-stop-propagation
                allowDeselect={false}
                data={config.places.map((value) => ({ value, label: config.labels.places[value] ?? value }))}
                value={lieu}
                onChange={(place) => place && update.mutate({ id, lieu: place })}
              />
            ) : (
              (config.labels.places[lieu] ?? lieu)
            ))}
        </Table.Td>
      )}
      {hasParts && (
        <Table.Td ta="end">
          {isEdited && isIndemnity ? (
            <AmountInput amount={session.amount ?? 0} onSave={(amount) => update.mutate({ id, amount })} />
          ) : (state.isAuthorised || isRefused || isIndemnity) && typeof part === 'number' ? (
            `${shownAmount(part)} €`
          ) : (
            '—'
          )}
        </Table.Td>
      )}
      <Table.Td>
        <BilledBy
          patientId={course.patientId}
          session={session}
          isAuthorised={state.isAuthorised}
          isRefused={isRefused}
        />
      </Table.Td>
      <Table.Td>
        <Group gap="xs" justify="end" wrap="nowrap">
          {canEdit && (
            <ActionIcon
              data-edit
              data-mantine-stop-propagation={isEdited || undefined}
              aria-label={
                isEdited ? t('healthNet.sessions.editDone', 'Terminé') : t('commonButtons.edit', 'Modifier')
              }
              onClick={() => onEdit(!isEdited)}
            >
              {isEdited ? <IconCheck size={18} /> : <IconPencil size={18} />}
            </ActionIcon>
          )}
          {!isBilled && (state.isOpen || isRefused) && (
            <ActionIcon
              aria-label={t('commonButtons.delete', 'Supprimer')}
              loading={remove.isPending}
              onClick={() => remove.mutate({ id })}
            >
              <IconTrash size={18} />
            </ActionIcon>
          )}
        </Group>
      </Table.Td>
    </Table.Tr>
  );
}

/**
 * Says who pays or has been billed, and the order of the tests matters: an existing memo comes
 * first, then a private invoice, and only an unbilled session is described by the state of its
 * course.
 */
function BilledBy({
  patientId,
  session: { memoId, memoNumber, privateInvoiceId },
  isAuthorised,
  isRefused,
}: {
  patientId: number;
  session: HealthNetSession;
  isAuthorised: boolean;
  isRefused: boolean;
}) {
  const { t } = useTranslation();
  if (memoId) {
    return (
      <Anchor
        component="button"
        type="button"
        onClick={() => openHealthNetModal('memo', { patientId, memoId })}
      >
        {t('healthNet.memo.number', 'Mémoire n° {{number}}', { number: memoNumber })}
      </Anchor>
    );
  }
  if (privateInvoiceId) return t('healthNet.sessions.invoiced', 'Facturée au patient');
  // Authorised and not yet billed needs no remark. Past this line the session is either refused,
  // which gives the badge, or still waiting for its title.
  if (isAuthorised && !isRefused) return null;
  return isRefused ? (
    <Badge variant="light" color="yellow">
      {t('healthNet.sessions.toPatient', 'À facturer au patient')}
    </Badge>
  ) : (
    t('healthNet.sessions.waitingTitle', 'Attend le titre')
  );
}

/**
 * Keeps the amount as typed and stores it on Enter or on leaving the field, unlike the date and
 * the place, which are stored as soon as they are chosen.
 */
function AmountInput({ amount, onSave }: { amount: number; onSave(amount: number): void }) {
  const { t } = useTranslation();
  // Read from the prop on mounting only. The field is mounted anew each time the row enters
  // editing, so it then starts from the stored amount.
  const [typed, setTyped] = useState<string | number>(amount);
  // Sends positive, changed amounts only. With a stored 20, typing 25 saves 25, while 20 does
  // nothing; an emptied field counts as 0 and is ignored, and text that isn't a number gives NaN,
  // which fails the first test.
  const save = () => Number(typed) > 0 && Number(typed) !== amount && onSave(Number(typed));
  return (
    <AmountField
      aria-label={t('healthNet.memo.part', 'Part du patient')}
      data-mantine-stop-propagation
      value={typed}
      onChange={setTyped}
      onBlur={save}
      onKeyDown={({ key }) => key === 'Enter' && save()}
    />
  );
}
