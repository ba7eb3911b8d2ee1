/*
 * Draws one table row for a patient, in a form that depends on the view. The invited view shows
 * the history of invitations; the other views show the contact, with a field and tools for
 * correcting it or setting the patient aside. A correction stays in the row's own state until
 * onSave reports success, so a failed save keeps what was typed. The problem shown under a contact
 * comes from the last invitation as long as the contact is unchanged, and from its format once it
 * is edited.
 */
import { ActionIcon, Badge, Text, TextInput, Tooltip } from '@mantine/core';
import { type Icon, IconCheck, IconPencil, IconUserMinus, IconUserPlus, IconX } from '@tabler/icons-react';
import { type ComponentProps, type Ref, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { contactKey, inviteContactOf, latestInvite, type SentInvite } from '#shared/invitations/audience.ts';
import { type Channel, isPermanentInviteFailure } from '#shared/invitations/campaigns.ts';
import { holdsContact, type InvitePatient } from '#shared/invitations/people.ts';
import { formatSmsNumber, lacksCountry } from '#shared/invitations/phone-numbers.ts';
import { splitPhoneDigits } from '#shared/phones.ts';
import { useDoctorName } from '../../shell/context.ts';
import { outcomeOf, type View } from './invite-texts.ts';
import type { PatientListProps } from './patient-list.tsx';
import classes from './waves.module.css';

interface Props extends PatientListProps {
  /**
   * Decides the columns of the row, so it must be the view for which the table drew its header.
   */
  view: View;
  patient: InvitePatient;
  /** The row's place in the list. */
  at: number;
  /**
   * The virtualizer's measuring callback, which reads the height of the drawn row.
   */
  ref: Ref<HTMLTableRowElement>;
  onSkip(isSkipped: boolean): void;
}

/**
 * Keeps the date part of an ISO moment: "2024-03-05T09:30:00Z" gives "2024-03-05". The day is the
 * one written in the string, with no change of time zone. A missing moment reaches printedDay as
 * undefined.
 */
const day = (moment: string | null | undefined) => printedDay(moment?.slice(0, 10));
/**
 * An invitation without a sending time is dated by its creation.
 */
const dayOf = ({ sent_at, created_at }: SentInvite) => day(sent_at ?? created_at);

export function InvitePatientRow(props: Props) {
  const { patient, view, at, ref, index, wave, isPractice } = props;
  const { t } = useTranslation();
  const nameOf = useDoctorName();
  // Holds the practice's invitation, or a falsy value outside the receive view, on the practice's
  // own page, or when there is none.
  const byPractice = view === 'receive' && !isPractice && index.practiceById.get(patient.id);
  // A patient can have several copies, even under the same doctor; the Set names each doctor once.
  const doctors = [...new Set(patient.copies.map(({ doctor }) => nameOf(doctor)))];
  // In the receive view, a patient who isn't in the next wave is dimmed, though he stays listed.
  const isFaded = view === 'skipped' || (view === 'receive' && !wave.has(patient.id));
  // The virtualizer finds the measured row by data-index, which counts from 0. aria-rowindex
  // counts from 1 and the header takes 1, so the first patient has 2.
  return (
    <tr ref={ref} data-index={at} aria-rowindex={at + 2} data-faded={isFaded || undefined}>
      <th scope="row" title={isPractice ? doctors.join(', ') : undefined}>
        {patient.fullName}
        {byPractice && (
          <Text c="dimmed" size="sm">
            {t('inviteWave.byPractice', 'Invité par le cabinet')} · {dayOf(byPractice)}
          </Text>
        )}
      </th>
      {view === 'invited' ? (
        <History {...props} />
      ) : (
        <>
          {view !== 'app' && <td className={classes.visit}>{day(patient.lastVisit) || '—'}</td>}
          <Contact {...props} />
        </>
      )}
    </tr>
  );
}

/** The contact, which can be corrected in place, and what else can be done for the patient. */
function Contact({ patient, view, channel, index, audience, isBusy, onSave, onSkip }: Props) {
  const { t } = useTranslation();
  const stored = channel === 'email' ? patient.email : patient.phone;
  /** What is typed, and what the card said when that began. */
  const [edit, setEdit] = useState<{ typed: string; over: string } | null>(null);
  // Every keystroke replaces typed, but over keeps the value from the first one. If the card said
  // A when typing began and says B now, over is still A, and the difference brings up the line
  // that shows B.
  const type = (typed: string) => setEdit((before) => ({ typed, over: before?.over ?? stored }));
  const [isSaving, setSaving] = useState(false);
  const isEditing = edit !== null;
  // In the fix view the field is there from the start, while edit is still null.
  const isField = isEditing || view === 'fix';
  // Until something is typed, the field follows the card.
  const value = edit?.typed ?? stored;
  // Spaces at either end don't count as a change, so adding one doesn't enable saving.
  const isChanged = value.trim() !== stored.trim();
  // The last invitation says something about the stored contact only. Once the value differs, null
  // is passed and the new text is judged by its format alone.
  const problem = useContactProblem()(channel, value, isChanged ? null : latestInvite(index, patient.id));

  // Enter gets here without passing through the button, so the checks that disable the button are
  // repeated.
  async function save(row: HTMLElement | null) {
    if (isBusy || isSaving || !isChanged) return;
    // Looked up before the save, because a corrected patient may leave the fix list and take this
    // row with him. After the last patient comes a spacer row without an input, which gives null.
    const next = row?.nextElementSibling?.querySelector('input') ?? null;
    setSaving(true);
    const isSaved = await onSave(patient, value.trim());
    setSaving(false);
    // The edit stays open with its text, ready for another try.
    if (!isSaved) return;
    setEdit(null);
    // Corrections are entered one after the other.
    if (view === 'fix') next?.focus();
  }
  return (
    <>
      <td>
        {isField ? (
          <TextInput
            size="xs"
            autoFocus={isEditing && view !== 'fix'}
            aria-label={
              channel === 'email'
                ? t('invitePatients.email', 'Adresse e-mail')
                : t('invitePatients.phone', 'Téléphone')
            }
            error={view === 'fix' && problem !== ''}
            value={value}
            onChange={(event) => type(event.currentTarget.value)}
            onKeyDown={(event) => {
              // Passes the row, from which save finds the next field.
              if (event.key === 'Enter') void save(event.currentTarget.closest('tr'));
              // In the fix view the field stays and shows the stored contact again; in the receive
              // view it closes.
              if (event.key === 'Escape') setEdit(null);
            }}
          />
        ) : (
          <Contacts
            patient={patient}
            channel={channel}
            used={view === 'receive' ? audience.destinations.get(patient.id) : undefined}
          />
        )}
        {edit && edit.over !== stored && (
          <Text size="xs">
            {t('inviteWave.nowSays', 'Sur la fiche : {{contact}}', { contact: stored || '—' })}
          </Text>
        )}
        {view === 'fix' && (
          <Text c="var(--mantine-color-error)" size="xs">
            {problem}
          </Text>
        )}
      </td>
      <td className={classes.tools}>
        {view === 'app' ? (
          <Badge variant="light" color="teal">
            {t('inviteWave.hasApp', 'Sur l’application')}
          </Badge>
        ) : (
          <span data-shown={isEditing || undefined}>
            {isField && (
              <Tool
                icon={IconCheck}
                label={t('ui.save', 'Enregistrer')}
                loading={isSaving}
                disabled={isBusy || !isChanged}
                onClick={(event) => save(event.currentTarget.closest('tr'))}
              />
            )}
            {view === 'receive' && !isEditing && (
              <Tool
                icon={IconPencil}
                label={t('commonButtons.edit', 'Modifier')}
                onClick={() => type(stored)}
              />
            )}
            {isEditing && view !== 'fix' ? (
              <Tool icon={IconX} label={t('ui.cancel', 'Annuler')} onClick={() => setEdit(null)} />
            ) : (
              <Tool
                icon={view === 'skipped' ? IconUserPlus : IconUserMinus}
                label={
                  view === 'skipped'
                    ? t('inviteWave.addBack', 'Reprendre')
                    : t('inviteWave.skip', 'Mettre de côté')
                }
                disabled={isBusy}
                onClick={() => onSkip(view !== 'skipped')}
              />
            )}
          </span>
        )}
      </td>
    </>
  );
}

/**
 * An icon has no text of its own, so the label serves both as the tooltip and as the name for
 * screen readers.
 */
function Tool({ icon: Drawn, label, ...button }: { icon: Icon; label: string } & ToolButton) {
  return (
    <Tooltip label={label}>
      <ActionIcon size="sm" variant="subtle" aria-label={label} {...button}>
        <Drawn size={16} />
      </ActionIcon>
    </Tooltip>
  );
}
type ToolButton = Pick<ComponentProps<typeof ActionIcon<'button'>>, 'loading' | 'disabled' | 'onClick'>;

/** Those that the wave doesn't use are dimmed. */
function Contacts(props: { patient: InvitePatient; channel: Channel; used?: readonly string[] }) {
  // Without used, only contacts that are null are dimmed. With it, the others that it lacks are
  // dimmed as well: if used holds A, then B is dimmed beside A.
  const { patient, channel, used } = props;
  const contacts =
    channel === 'email'
      ? patient.addresses.map((address) => ({ shown: address, contact: address as string | null }))
      : patient.numbers.map(({ digits, sms }) => ({
          shown: sms ? formatSmsNumber(sms) : digits,
          contact: sms,
        }));
  // With no separate contacts, the text on the card is shown as it stands.
  if (!contacts.length) return channel === 'email' ? patient.email : patient.phone;
  return contacts.map(({ shown, contact }) => (
    <Text key={shown} truncate c={!contact || (used && !used.includes(contact)) ? 'dimmed' : undefined}>
      {shown}
    </Text>
  ));
}

/** Every contact at which the patient was invited, and those at which he wasn't. */
function History({ patient, index, audience, channel, inReview, isPractice }: Props) {
  const { t } = useTranslation();
  const nameOf = useDoctorName();
  // A patient without invitations may still have fresh contacts, which are listed after the
  // invitations.
  const invites = index.byId.get(patient.id) ?? [];
  const shown = (contact: string) => (channel === 'sms' ? formatSmsNumber(contact) : contact);
  return (
    <td colSpan={2}>
      {invites.map((invite) => {
        // The outcome also depends on the campaigns in review, so the same invitation can get
        // another badge when that set changes.
        const { label, color } = outcomeOf(invite, inReview);
        return (
          <div key={invite.id} className={classes.invite}>
            <Text truncate>{shown(inviteContactOf(invite))}</Text>
            <span>
              <Badge variant="light" color={color}>
                {t(label.key, label.french)}
              </Badge>{' '}
              {Number(invite.price) > 0 && `$${invite.price} `}
              {isPractice && !invite.campaign_is_practice && (
                <Text span c="dimmed" size="sm">
                  {nameOf(invite.doctor)} · {dayOf(invite)}
                </Text>
              )}
              {invite.error_message && (
                <Text c="var(--mantine-color-error)" size="sm">
                  {invite.error_message}
                </Text>
              )}
            </span>
          </div>
        );
      })}
      {audience.fresh.get(patient.id)?.map((contact) => (
        <div key={contactKey(contact)} className={classes.invite}>
          <Text truncate>{shown(contact)}</Text>
          <Text c="dimmed">{t('invitePatients.statusNoInvitationYet', 'Pas encore invité ici')}</Text>
        </div>
      ))}
    </td>
  );
}

/** Says why a contact can't be used; nothing if it can. */
function useContactProblem() {
  // A hook that returns the checking function, because the texts need t. Call it on every render,
  // as Contact does, and pass the values to the function it returns.
  const { t } = useTranslation();
  return (channel: Channel, value: string, latest: SentInvite | null): string => {
    // A permanent failure comes before the format check: a well-formed address that bounced would
    // otherwise show no problem.
    if (latest && isPermanentInviteFailure(latest)) {
      if (latest.status === 'bounced')
        return t('inviteWave.bounceReason', 'Le dernier e-mail n’a pas pu être remis à cette adresse.');
      // The stored error message is preferred; a general text stands in when it is empty.
      return latest.error_message || t('inviteWave.failed', 'Échec');
    }
    if (channel === 'email') {
      if (holdsContact('email', value)) return '';
      // Trimmed first, so that only a space inside the address is blamed. For other faults the
      // general text is used.
      return /\s/.test(value.trim())
        ? t('inviteWave.addressSpace', 'L’adresse contient un espace.')
        : t('inviteWave.invalidAddress', 'Ce n’est pas une adresse e-mail.');
    }
    if (holdsContact('phone', value)) return '';
    // One number without its country code is enough to ask for the code, even if the field holds
    // several numbers.
    return splitPhoneDigits(value).some(lacksCountry)
      ? t('inviteWave.noCountry', 'L’indicatif du pays manque, par exemple +33.')
      : t('inviteWave.invalidNumber', 'Ce numéro ne peut pas recevoir de SMS.');
  };
}
