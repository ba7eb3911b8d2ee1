/*
 * Sets where new laboratory results go: for each doctor a board, a recipient and labels.
 * RoutingSection asks for the context of each doctor of the practice and draws a DoctorRouting for
 * those that have one and aren't archived. That component reads the stored routing and lays the
 * change still being saved over it. A field saves as soon as it changes and sends only its own
 * part.
 */
import { Anchor, Group, MultiSelect, Select, Text } from '@mantine/core';
import { IconLock } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { type AnswerOf, type InputOf, useAction, useAnswer, useAnswers } from '../../data/operations.ts';
import { usePracticeDoctors } from '../../shell/practice-doctors.ts';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { PersonAvatar } from '../../ui/person-avatar.tsx';
import { nameOf } from '../names.ts';
import type { ShownSettings } from './settings.ts';

type Context = AnswerOf<'get-task-context'>;

/** Where the new results of each doctor go. */
export function RoutingSection({ settings }: { settings: ShownSettings }) {
  const { t } = useTranslation();
  const doctors = usePracticeDoctors();
  // One question per doctor, all with the same empty input. The hook is called even if
  // settings.enabled is false, since React doesn't allow a hook to be skipped; only the drawing
  // depends on it.
  const contexts = useAnswers(
    'get-task-context',
    doctors.map((doctor) => ({ input: {}, doctor })),
  );
  return (
    <>
      <Anchor component={Link} to="/practice/regibox" display="inline-block" mb="lg">
        {t('regiboxPage.collectionSettings', 'Récupération des résultats de laboratoire')}
      </Anchor>
      {settings.enabled && (
        <Section title={t('tasks.board.regiboxDefaults', 'Nouveaux résultats')} wide>
          {/* A doctor to whom this person has no access isn't listed. */}
          {contexts.flatMap(({ data }) =>
            data && !data.archived ? (
              <DoctorRouting key={data.doctorCode} doctor={data} settings={settings} />
            ) : (
              []
            ),
          )}
        </Section>
      )}
    </>
  );
}

function DoctorRouting({ doctor, settings }: { doctor: Context; settings: ShownSettings }) {
  const { t } = useTranslation();
  const { doctorCode, doctorName, canEditNewResults: canEdit, people } = doctor;
  // Reading and saving must name the same doctor, as the refetch after a save is what replaces the
  // pending choice with the stored one.
  const answer = useAnswer('get-results-routing', {}, { doctor: doctorCode });
  // A change shows at once, and until the stored routing has been read.
  const save = useAction('set-results-routing', { doctor: doctorCode, onSettled: () => answer.refetch() });
  const change = (changes: InputOf<'set-results-routing'>) => save.mutate(changes);
  // Holds just the fields of the change under way, and is {} afterwards, when the stored values
  // count alone. The board falls back in three steps: pending, stored, then the first board, which
  // needs at least one board in the settings.
  const chosen = save.isPending ? save.variables : {};
  return (
    <Group align="start" wrap="nowrap">
      <PersonAvatar name={doctorName} size={30} />
      <div style={{ flex: 1 }}>
        <Group gap="xs" mb="xs">
          <Text fw={600}>{doctorName}</Text>
          {!canEdit && (
            <IconLock
              size={16}
              aria-label={t('tasks.board.noRightResults', 'Vous n’avez pas le droit de modifier ce choix.')}
            />
          )}
        </Group>
        <Answered by={answer}>
          {({ routing, effective }) => {
            // filter makes a new array, so the push below doesn't alter the answer that was read.
            // With a and b stored, a pending labelRemove of a gives [b], and a pending labelAdd of
            // c gives [a, b, c].
            const labels = routing.labels.filter((uuid) => uuid !== chosen?.labelRemove);
            if (chosen?.labelAdd) labels.push(chosen.labelAdd);
            const recipient = chosen?.recipient ?? effective;
            // The prefix tells instructions from people, who are in the same list as 'person' and
            // a uuid. recipientValue must build the same form, or the select finds no entry to
            // show.
            const instructions = settings.instructions.map((each) => ({
              value: `ai ${each.uuid}`,
              label: nameOf(each),
            }));
            return (
              <FormRow spans={[4, 4, 4]}>
                <Select
                  label={t('tasks.board.board', 'Tableau')}
                  disabled={!canEdit}
                  allowDeselect={false}
                  data={settings.boards.map((board) => ({ value: board.uuid, label: nameOf(board) }))}
                  value={chosen?.boardUuid ?? routing.boardUuid ?? settings.boards[0]!.uuid}
                  onChange={(boardUuid) => change({ boardUuid })}
                />
                <Select
                  label={t('tasks.board.assignTo', 'Attribuer à')}
                  disabled={!canEdit}
                  searchable
                  // At a doctor with users, a result always belongs to somebody.
                  clearable={!doctor.hasUsers}
                  allowDeselect={!doctor.hasUsers}
                  placeholder={t('tasks.board.unassigned', 'Personne')}
                  data={[
                    ...(people.length
                      ? [
                          {
                            group: t('tasks.board.people', 'Cabinet'),
                            items: people.map(({ uuid, name }) => ({
                              value: `person ${uuid}`,
                              label: name ?? '',
                            })),
                          },
                        ]
                      : []),
                    { group: t('tasks.board.aiFull', 'Assistant IA'), items: instructions },
                  ]}
                  value={recipientValue(recipient)}
                  onChange={(picked) => {
                    // 'ai 7' splits into kind 'ai' and uuid '7', which relies on uuids without a
                    // space. A cleared field gives null, so `kind` is undefined and the recipient
                    // is sent as null.
                    const [kind, uuid = ''] = picked?.split(' ') ?? [];
                    change({
                      recipient:
                        kind === 'ai'
                          ? { kind, instructionUuid: uuid }
                          : kind === 'person'
                            ? { kind, uuid }
                            : null,
                    });
                  }}
                />
                <MultiSelect
                  label={t('tasks.board.labels', 'Étiquettes')}
                  disabled={!canEdit}
                  searchable
                  hidePickedOptions
                  data={settings.labels
                    .filter(({ system }) => !system)
                    .map((label) => ({ value: label.uuid, label: nameOf(label) }))}
                  value={labels}
                  onChange={(wanted) => {
                    // The field hands over the whole list, but a change names one label. Going
                    // from [a, b] to [a, b, c] sends labelAdd c; going from [a, b] to [b] sends
                    // labelRemove a.
                    const added = wanted.find((uuid) => !labels.includes(uuid));
                    const removed = labels.find((uuid) => !wanted.includes(uuid));
                    change(added ? { labelAdd: added } : { labelRemove: removed });
                  }}
                />
              </FormRow>
            );
          }}
        </Answered>
      </div>
    </Group>
  );
}

/**
 * The counterpart of the split in onChange: an instruction becomes 'ai' and its uuid, a person
 * 'person' and theirs. Null leaves the select empty, with its placeholder.
 */
const recipientValue = (recipient: InputOf<'set-results-routing'>['recipient']): string | null =>
  recipient
    ? `${recipient.kind} ${recipient.kind === 'ai' ? recipient.instructionUuid : recipient.uuid}`
    : null;
