/*
 * Puts two buttons on a patient's card: one opens the calendar with that patient ready to be
 * booked, the other a dialog of the agenda's patients linked to the card. The dialog draws what
 * the links query holds, and each row can drop its link or move it to another card. Both ways read
 * the names they need, ask the user with a list of what would be lost, and only then start a call.
 * A link's `source` picks that call, since accounts of the patient app and patients without it are
 * linked and unlinked separately.
 */
import { ActionIcon, Badge, Button, Group, Paper, Stack, Text, Tooltip } from '@mantine/core';
import { IconCalendarPlus, IconLink } from '@tabler/icons-react';
import { use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import { dayOf } from '#shared/agenda/grid/wall-clock.ts';
import { printedDay } from '#shared/dates.ts';
import { fullName, joined } from '#shared/documents/people.ts';
import { notifyError, notifySuccess, notifyWarning } from '../data/notifications.ts';
import { type AnswerOf, fetchAnswer, useAction, useAnswer, WindowDoctor } from '../data/operations.ts';
import { usePatient } from '../patients/current-patient.ts';
import { FamilyRelationsList, RelationsLimitation } from '../patients/form/family-relations-list.tsx';
import { relationName } from '../patients/form/relation-names.ts';
import { numberOf } from '../patients/search/patient-line.tsx';
import { PatientPicker } from '../patients/search/patient-picker.tsx';
import { usePermission } from '../shell/context.ts';
import { confirm } from '../ui/pages/confirm.tsx';
import { Dialog } from '../ui/pages/dialog.tsx';
import { Answered, Empty } from '../ui/pages/states.tsx';
import { LostAccount, readCardAccount } from './app-account.tsx';
import { chosenCard } from './editor/editor-values.ts';

/**
 * One row of the operation's answer. `source` and `id` identify a link together, so the row's key
 * and the open picker compare both, not the id alone.
 */
type Link = AnswerOf<'agenda-card-links'>[number];

/** Leads from a card to a new appointment of its patient, and to the agenda's patients who are linked to it. */
export function AgendaButtons({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  // The dialog is mounted only while this is true, so closing it also forgets a row that was
  // waiting for its new card.
  const [isOpen, setOpen] = useState(false);
  // Undefined until the card has been read. The booking button is disabled until then, which is
  // what lets its click handler use `card!`.
  const card = usePatient(patientId).data;
  const navigate = useNavigate();
  const title = t('calendarLinks.title', 'Liens avec l’agenda');
  const book = t('calendarLinks.book', 'Prendre un rendez-vous');
  return (
    <>
      <Tooltip label={book}>
        <ActionIcon
          aria-label={book}
          disabled={!card}
          onClick={() => navigate('/calendar', { state: { bookedPatient: chosenCard(card!) } })}
        >
          <IconCalendarPlus size={18} />
        </ActionIcon>
      </Tooltip>
      <Tooltip label={title}>
        <ActionIcon aria-label={title} onClick={() => setOpen(true)}>
          <IconLink size={18} />
        </ActionIcon>
      </Tooltip>
      {isOpen && (
        <Dialog title={title} size="wide" onClose={() => setOpen(false)}>
          <AgendaLinks patientId={patientId} />
        </Dialog>
      )}
    </>
  );
}

/** The agenda's patients who are linked to a card. A wrong link can be removed, or moved to another card. */
function AgendaLinks({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  // The click handlers below call `fetchAnswer` directly, and they can't read a context
  // themselves, so the doctor is read during the render and handed on.
  const doctor = use(WindowDoctor);
  const links = useAnswer('agenda-card-links', { patientId });
  const done = t('calendarLinks.unlinkSuccess', 'Le lien est retiré.');
  // Keyed by what `sourceOf` returns, so that a handler can pick the action with
  // `unlink[sourceOf(link)]`. Both are created at every render, because a hook can't wait until
  // the kind of link is known.
  const unlink = {
    patients: useAction('unlink-app-patient', { done }),
    patients_temp: useAction('unlink-temp-patient', { done }),
  };
  // Has the same keys as `unlink`, but no fixed success text: that text names the target card,
  // which is known only after the choice, so `move` passes its own.
  const relink = { patients: useAction('link-app-patient'), patients_temp: useAction('link-temp-patient') };
  const mayChat = usePermission('chat.access');
  // The link whose picker is open, one at most. It is compared by id and source rather than by
  // identity, so the picker stays open when a refetch brings new objects.
  const [moving, setMoving] = useState<Link | null>(null);
  // One running call out of the four disables the buttons of every row, not just those of the link
  // it concerns.
  const isBusy = [...Object.values(unlink), ...Object.values(relink)].some(({ isPending }) => isPending);

  // The card's name is awaited while the message is being built, so a failed read rejects before
  // the question appears and the row's `catch` reports it. Only an account of the app gets the
  // lines about documents and family relations; a blocked patient of either kind is said to stay
  // blocked.
  async function remove(link: Link) {
    const { id, displayName: name } = link;
    const isSure = await confirm({
      title: t('calendarLinks.unlinkConfirmTitle', 'Retirer ce lien ?'),
      message: (
        <Stack gap="xs">
          <Text>
            {t(
              'calendarLinks.unlinkConfirmText',
              'Les rendez-vous de {{name}} resteront dans l’agenda, sans fiche.',
              { name },
            )}
          </Text>
          {link.source === 'patients' && (
            <Text>
              {t(
                'calendarLinks.unlinkStopsDocuments',
                'Les documents de cette fiche n’arriveront plus dans son application.',
              )}
            </Text>
          )}
          {link.blocked && (
            <Text c="var(--mantine-color-orange-text)">
              {t('calendarLinks.unlinkKeepsBlock', 'Ce patient restera bloqué.')}{' '}
              {mayChat &&
                t('calendarLinks.unlinkKeepsBlockHow', 'Vous pouvez le débloquer dans ses messages.')}
            </Text>
          )}
          <LostRelations link={link} dossier={await nameOfCard(patientId)} />
        </Stack>
      ),
      yes: t('calendarLinks.unlink', 'Retirer le lien'),
    });
    // `mutate` isn't awaited, so a failure of the call itself doesn't reach the row's `catch`;
    // that one covers the reads and the question.
    if (isSure) unlink[sourceOf(link)].mutate({ id });
  }

  // A card that isn't found gives an empty object to `fullName` instead of failing. `remove` can
  // use this although it stands above, since a click comes only after the render.
  const nameOfCard = async (id: number) => fullName((await fetchAnswer('get-patient', { id }, doctor)) ?? {});

  // Leads a link to the picked card. The steps are in a fixed order: read the target's name and
  // account, stop if the link is there already, ask, then call. The question needs both answers to
  // name the card and to tell whether it would lose another account.
  async function move(link: Link, targetId: number) {
    const { id, displayName: name } = link;
    const found = await fetchAnswer('get-patient', { id: targetId }, doctor);
    const card = joined(', ', fullName(found ?? {}), found && numberOf(found));
    // A patient without the app can't push out an account, so `target` stays null for him. Then
    // picking the same card is refused at once, no lost account is shown, and
    // `replacedBackendPatientId` is left out of the options.
    const target = link.source === 'patients' ? await readCardAccount(targetId, doctor) : null;
    // The service may know a link that the card doesn't.
    if (targetId === patientId && (!target || target.backendPatientId === id))
      return notifyWarning(t('calendarLinks.sameDossier', 'C’est déjà cette fiche.'));
    // The account that would be pushed out. For a link with id 12, a target card with account 30
    // gives 30, so the loss is shown and 30 is sent as the replaced one. A card that has account
    // 12 already gives null, and nothing is shown as lost.
    const other = target?.backendPatientId === id ? null : target?.backendPatientId;
    const isSure = await confirm({
      title: t('calendarLinks.relinkConfirmTitle', 'Déplacer ce lien ?'),
      message: (
        <Stack gap="xs">
          <Text>
            {t(
              'calendarLinks.relinkConfirmText',
              'Les rendez-vous de {{name}} mèneront à la fiche de {{card}}.',
              { name, card },
            )}
          </Text>
          {target && other && <LostAccount {...target} />}
          <LostRelations link={link} dossier={await nameOfCard(patientId)} />
        </Stack>
      ),
      yes: t('calendarLinks.relinkConfirmButton', 'Déplacer le lien'),
    });
    // Everything above only reads, so a no leaves the link as it was.
    if (!isSure) return;
    // Reached only after the user's yes, which goes along as `verified`. The id sent is that of
    // the agenda's patient; `externalPatientId` is the card he will lead to.
    relink[sourceOf(link)].mutate(
      {
        id,
        externalPatientId: targetId,
        options: { verified: true, ...(target && { replacedBackendPatientId: other }) },
      },
      {
        onSuccess: () =>
          notifySuccess(t('calendarLinks.relinkSuccess', 'Le lien mène à la fiche de {{card}}.', { card })),
      },
    );
  }

  // The picker's value stays null because it holds no choice: picking a card starts `move` at
  // once, and an emptied picker does nothing.
  return (
    <Stack gap="sm">
      <Text c="dimmed">
        {t('calendarLinks.description', 'Les rendez-vous de ces patients de l’agenda mènent à cette fiche.')}
      </Text>
      <Answered
        by={links}
        empty={
          <Empty>{t('calendarLinks.empty', 'Aucun patient de l’agenda n’est lié à cette fiche.')}</Empty>
        }
      >
        {(found) =>
          found.map((link) => (
            <Paper key={`${link.source} ${link.id}`} withBorder p="sm">
              <Group gap="xs" wrap="nowrap" align="start">
                <Stack gap={0} flex={1}>
                  <Group gap="xs">
                    <Text fw={600}>{link.displayName}</Text>
                    {link.source === 'patients' && (
                      <Badge color="teal" variant="light">
                        {t('calendarLinks.mobileApp', 'Application des patients')}
                      </Badge>
                    )}
                    {link.blocked && <Badge color="red">{t('chat.blockedBanner', 'Bloqué')}</Badge>}
                  </Group>
                  <Text c="dimmed">{joined(' · ', printedDay(link.birthDate), link.phone, link.email)}</Text>
                  {link.familyRelations.length > 0 && (
                    <Text>
                      {t('calendarLinks.familyRelations', 'Famille : {{relations}}', {
                        relations: link.familyRelations
                          .map(
                            (relative) => `${fullName(relative)} (${relationName(t, relative.relationType)})`,
                          )
                          .join(', '),
                      })}
                    </Text>
                  )}
                  <Text lineClamp={3}>
                    {link.appointments.length
                      ? t('calendarLinks.appointments', 'Rendez-vous : {{dates}}', {
                          dates: link.appointments
                            .map(({ startAt }) => printedDay(dayOf(startAt)))
                            .join(', '),
                        })
                      : t('calendarLinks.noAppointments', 'Aucun rendez-vous')}
                  </Text>
                </Stack>
                <Button
                  variant="subtle"
                  color="red"
                  disabled={isBusy}
                  onClick={() => remove(link).catch(notifyError)}
                >
                  {t('calendarLinks.unlink', 'Retirer le lien')}
                </Button>
                <Button variant="default" disabled={isBusy} onClick={() => setMoving(link)}>
                  {t('calendarLinks.relink', 'Lier à une autre fiche')}
                </Button>
              </Group>
              {moving?.id === link.id && moving.source === link.source && (
                <PatientPicker
                  autoFocus
                  mt="sm"
                  aria-label={t('calendarLinks.relink', 'Lier à une autre fiche')}
                  value={null}
                  onChange={(id) => id && move(link, id).catch(notifyError)}
                />
              )}
            </Paper>
          ))
        }
      </Answered>
    </Stack>
  );
}

/**
 * Whatever isn't 'patients' counts as 'patients_temp', so the result is always a key of both
 * `unlink` and `relink`.
 */
const sourceOf = ({ source }: Link) => (source === 'patients' ? 'patients' : 'patients_temp');

/** What the card has only through this account. */
function LostRelations({ link, dossier }: { link: Link; dossier: string }) {
  // Without an account there are no relations to lose, so both questions can include this for any
  // link.
  if (link.source !== 'patients') return null;
  return (
    <>
      <FamilyRelationsList relations={link.familyRelations} dossier={dossier} />
      <RelationsLimitation />
    </>
  );
}
