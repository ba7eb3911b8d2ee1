/*
 * Lets a user write, correct and delete messages that go to all patients of one doctor. The dialog
 * holds the chosen doctor and what is being written, and from these shows a hint, the list or the
 * form. The list hands a broadcast, or nothing for a new one, up through `onWrite`, and the form
 * returns to the list through `onDone`. List and form read the same query, which the form also
 * needs in order to recognise a repeated send.
 */
import { Button, Card, Group, Select, Stack, Text, Textarea } from '@mantine/core';
import { use, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type ChatBroadcast, LONGEST_BROADCAST, type PracticeRole } from '#shared/chat/chat.ts';
import { parseMoment } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import { dateInWords } from '../data/date-words.ts';
import { useAction, useAnswer } from '../data/operations.ts';
import { useDoctorName } from '../shell/context.ts';
import { Form } from '../ui/forms/form.tsx';
import { SegmentedControl } from '../ui/forms/segmented-control.tsx';
import { confirm } from '../ui/pages/confirm.tsx';
import { Dialog } from '../ui/pages/dialog.tsx';
import { Answered, Empty } from '../ui/pages/states.tsx';
import { ChatScopeContext } from './scope.ts';

/** A broadcast that was clicked in a conversation. */
export interface BroadcastFocus {
  id: number;
  doctor: string;
  /**
   * True asks at once whether to delete the broadcast; false opens it for editing.
   */
  isDeleting: boolean;
}

interface Props {
  focus: BroadcastFocus | null;
  /** The doctor of the conversation that is open. */
  preferred: string | undefined;
  onClose(): void;
}

/** What goes to all patients of a doctor: written, corrected and taken back. */
export function BroadcastsDialog({ focus, preferred, onClose }: Props) {
  const { t } = useTranslation();
  const { doctors } = use(ChatScopeContext);
  const doctorName = useDoctorName();
  // The first match wins: the doctor of the clicked broadcast, then the preferred one if he is
  // among `doctors`, then the only doctor there is. Otherwise it stays null and the user must
  // choose. This runs on mount alone, so later changes of the props don't switch the doctor.
  const [doctor, setDoctor] = useState(
    () =>
      focus?.doctor ??
      doctors.find((code) => code === preferred) ??
      (doctors.length === 1 ? doctors[0]! : null),
  );
  // Null shows the list. An object shows the form, even when its `broadcast` is undefined, which
  // means a new text; that is why the broadcast is wrapped and not stored directly.
  const [written, write] = useState<{ broadcast?: ChatBroadcast } | null>(null);
  // The doctor can't be changed while a text is being written, since the select is hidden then.
  // Keying by doctor remounts the list when another one is chosen, so nothing remembered for the
  // first carries over.
  return (
    <Dialog size="wide" title={t('chat.broadcastsTitle', 'Messages à tous les patients')} onClose={onClose}>
      <Stack>
        {doctors.length > 1 && !written && (
          <Select
            data-autofocus
            label={t('chat.broadcastRecipientsLabel', 'Destinataires')}
            placeholder={t('chat.broadcastRecipientsPlaceholder', 'Choisir un médecin')}
            allowDeselect={false}
            value={doctor}
            onChange={setDoctor}
            data={doctors.map((code) => ({
              value: code,
              label: t('chat.broadcastAllPatientsOf', 'Tous les patients de {{doctor}}', {
                doctor: doctorName(code),
              }),
            }))}
          />
        )}
        {!doctor ? (
          <Text c="dimmed">
            {t(
              'chat.broadcastPickDoctorHint',
              'Choisissez d’abord le médecin dont les patients sont concernés.',
            )}
          </Text>
        ) : written ? (
          <BroadcastForm key={doctor} {...written} doctor={doctor} onDone={() => write(null)} />
        ) : (
          <BroadcastList key={doctor} {...{ doctor, focus }} onWrite={(broadcast) => write({ broadcast })} />
        )}
      </Stack>
    </Dialog>
  );
}

function BroadcastList({
  doctor,
  focus,
  onWrite,
}: {
  doctor: string;
  focus: Props['focus'];
  onWrite(broadcast?: ChatBroadcast): void;
}) {
  const { t } = useTranslation();
  const list = useAnswer('get-chat-broadcasts', {}, { doctor });
  const remove = useAction('delete-chat-broadcast', { doctor });
  const broadcasts = list.data?.broadcasts;
  // A refetch can bring a new array and run the effect below again. This keeps it from acting
  // twice while the list stays mounted.
  const isHandled = useRef(false);

  // Shows the text in the question, so the user sees which message would be deleted for everyone.
  // Nothing is sent unless the answer is yes.
  async function ask(broadcast: ChatBroadcast) {
    const isSure = await confirm({
      title: t('chat.broadcastDeleteTitle', 'Supprimer ce message chez tous les patients ?'),
      message: broadcast.content,
      yes: t('chat.broadcastDelete', 'Supprimer'),
    });
    if (isSure) remove.mutate({ broadcastId: broadcast.id });
  }
  // Waits for the list because the focus carries only an id, while both asking and editing need
  // the whole broadcast.
  useEffect(() => {
    // A focus that belongs to another doctor is ignored, as is an id that isn't in the list.
    const found = focus?.doctor === doctor && broadcasts?.find(({ id }) => id === focus.id);
    if (!found || isHandled.current) return;
    // Set only once the broadcast is found, so a first run without data doesn't use up the focus.
    isHandled.current = true;
    if (focus.isDeleting) void ask(found);
    else onWrite(found);
  }, [broadcasts]);

  return (
    <>
      {/* The earlier ones must be known: they tell a second try from a new text. */}
      <Button w="fit-content" disabled={!broadcasts} onClick={() => onWrite()}>
        {t('chat.broadcastNew', 'Écrire à tous les patients')}
      </Button>
      <Answered
        by={{ ...list, data: broadcasts }}
        empty={<Empty>{t('chat.broadcastsEmpty', 'Rien n’a encore été écrit à tous.')}</Empty>}
      >
        {(all) =>
          all.map((broadcast) => (
            <Card key={broadcast.id} withBorder>
              <Text size="xs" c="dimmed">
                {joined(
                  ' · ',
                  broadcast.createdAt &&
                    dateInWords(parseMoment(broadcast.createdAt) ?? new Date(), {
                      day: 'numeric',
                      month: 'long',
                    }),
                  t('chat.broadcastSentTo', 'à {{count}} patients', {
                    count: broadcast.totalRecipients ?? 0,
                  }),
                  broadcast.editedAt && t('chat.edited', 'modifié'),
                )}
              </Text>
              <Text lineClamp={3} style={{ whiteSpace: 'pre-wrap' }}>
                {broadcast.content}
              </Text>
              <Group gap="sm" mt="sm">
                <Button size="xs" variant="default" onClick={() => onWrite(broadcast)}>
                  {t('chat.broadcastEdit', 'Modifier')}
                </Button>
                <Button size="xs" variant="subtle" color="red" onClick={() => void ask(broadcast)}>
                  {t('chat.broadcastDelete', 'Supprimer')}
                </Button>
              </Group>
            </Card>
          ))
        }
      </Answered>
    </>
  );
}

/**
 * Serves two cases: with `broadcast` it corrects that text, without it a new one is sent after a
 * confirmation that names the number of recipients.
 */
function BroadcastForm({
  broadcast,
  doctor,
  onDone,
}: {
  broadcast?: ChatBroadcast;
  doctor: string;
  onDone(): void;
}) {
  const { t } = useTranslation();
  const { isPractice } = use(ChatScopeContext);
  const doctorName = useDoctorName();
  // Copied once on mount, so a refetched list doesn't overwrite what is being typed.
  const [content, setContent] = useState(broadcast?.content ?? '');
  // In the practice's chat the choice of sender isn't rendered, so the role stays `secretary`
  // there.
  const [role, setRole] = useState<PracticeRole>(isPractice ? 'secretary' : 'doctor');
  // Only a new message needs the count, for its confirmation; a correction doesn't ask for it.
  const recipients = useAnswer('count-chat-recipients', {}, { doctor, enabled: !broadcast });
  // For a new text the highest known id is taken from here: ids 3, 9 and 7 give 9, and an empty
  // list gives 0. State keeps that number for the life of the form, so a second try sends the same
  // `after` even if the list has since been refreshed. Recomputing it on each render could move it
  // past the first try.
  const list = useAnswer('get-chat-broadcasts', {}, { doctor });
  // A later broadcast with the same text is an earlier try, whose answer was lost.
  const [after] = useState(() => Math.max(0, ...(list.data?.broadcasts.map(({ id }) => id) ?? [])));
  const send = useAction('send-chat-broadcast', { doctor, onSuccess: onDone });
  const edit = useAction('edit-chat-broadcast', { doctor, onSuccess: onDone });
  const secretary = t('chat.senderSecretary', 'Secrétariat');
  const secretaryOf = t('chat.broadcastSenderSecretary', 'secrétariat de {{doctor}}', {
    doctor: doctorName(doctor),
  });

  // Returns the promise of the request to `Form`, or `false` when the user declines the
  // confirmation and nothing is sent.
  async function submit() {
    if (broadcast) return edit.mutateAsync({ broadcastId: broadcast.id, content });
    // The assertion on `recipients.data` relies on the form being shown only after the count has
    // arrived, which the `Answered` below takes care of.
    const isSure = await confirm({
      title: t('chat.broadcastConfirmQuestion', 'Envoyer à {{count}} patients ?', {
        count: recipients.data!.count,
      }),
      message: (
        <Stack gap="xs">
          <Text style={{ whiteSpace: 'pre-wrap' }}>« {content.trim()} »</Text>
          <Text c="dimmed">
            {t('chat.broadcastConfirmNote', 'De la part de : {{sender}}.', {
              sender: role === 'secretary' ? secretaryOf : doctorName(doctor),
            })}
          </Text>
        </Stack>
      ),
      yes: t('chat.broadcastSend', 'Envoyer à tous'),
    });
    return isSure ? send.mutateAsync({ content, sender_role: role, after }) : false;
  }
  // The children use no data, so `data` merely says whether the form may appear: right away for a
  // correction, once the count is there for a new text.
  return (
    <Answered by={broadcast ? { ...list, data: true } : { ...recipients, data: recipients.data && true }}>
      {() => (
        <Form
          submit={broadcast ? t('chat.broadcastSave', 'Enregistrer') : t('chat.broadcastNext', 'Envoyer…')}
          onSubmit={submit}
          onCancel={onDone}
        >
          <Stack>
            {!broadcast && !isPractice && (
              <SegmentedControl
                aria-label={t('chat.broadcastFrom', 'De la part de')}
                value={role}
                onChange={(chosen) => setRole(chosen as PracticeRole)}
                data={[
                  { value: 'doctor', label: doctorName(doctor) },
                  { value: 'secretary', label: secretary },
                ]}
              />
            )}
            <Textarea
              required
              autoFocus
              autosize
              minRows={4}
              maxRows={10}
              maxLength={LONGEST_BROADCAST}
              label={t('chat.broadcastText', 'Message')}
              description={t(
                'chat.broadcastNoReplyHint',
                'Ce message n’est pas chiffré : n’y parlez d’aucun patient.',
              )}
              value={content}
              onChange={(event) => setContent(event.currentTarget.value)}
            />
          </Stack>
        </Form>
      )}
    </Answered>
  );
}
