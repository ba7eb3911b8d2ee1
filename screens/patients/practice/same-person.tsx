import { Button, Group, Stack, Table, Text } from '@mantine/core';
import { modals } from '@mantine/modals';
import i18next from 'i18next';
import { use } from 'react';
import { useTranslation } from 'react-i18next';
import { addressLines, fullName } from '#shared/documents/people.ts';
import { Refusal } from '../../data/bridge.ts';
import { type AnswerOf, type InputOf, makeRequest, WindowDoctor } from '../../data/operations.ts';
import { dialogSizes } from '../../ui/pages/dialog.tsx';
import { numberOf } from '../search/patient-line.tsx';

interface Place {
  doctorCode: string;
  patientId: number;
}

interface Pair {
  own: Place;
  other: Place;
  /** The user has just changed the own card: if it is the same person, the colleague gets the change as well. */
  isChangeCopied?: boolean;
  /** What that change was. */
  edit?: InputOf<'answer-same-person'>['edit'];
}

/**
 * Shows two doctors' cards and asks whether they are one person's. The answer is kept at both doctors. Returns null if
 * the user leaves the question open.
 */
export async function askSamePerson({ own, other, isChangeCopied, edit }: Pair): Promise<boolean | null> {
  const places = [own, other].map(({ doctorCode, patientId }) => ({ doctorCode, patientId }));
  const cards = await makeRequest('get-practice-cards', { cards: places }, own.doctorCode);
  const isSame = await new Promise<boolean | null>((resolve) => {
    const id = modals.open({
      title: i18next.t('addOrUpdatePatient.samePersonTitle', 'Est-ce la même personne ?'),
      size: dialogSizes.form,
      closeButtonProps: { 'aria-label': i18next.t('ui.close', 'Fermer') },
      onClose: () => resolve(null),
      children: (
        <Question
          cards={cards}
          onAnswer={(answer) => {
            resolve(answer);
            modals.close(id);
          }}
        />
      ),
    });
  });
  if (isSame === null) return null;
  const answer = { patientId: own.patientId, other, isSame, isChangeCopied, edit };
  await makeRequest('answer-same-person', answer, own.doctorCode);
  return isSame;
}

function Question(props: { cards: AnswerOf<'get-practice-cards'>; onAnswer(isSame: boolean): void }) {
  const { t } = useTranslation();
  return (
    <Stack>
      <Table withRowBorders={false}>
        <Table.Tbody>
          {props.cards.map(({ doctorCode, doctorName, patientId, card }) => (
            <Table.Tr key={`${doctorCode} ${patientId}`}>
              <Table.Th>{doctorName}</Table.Th>
              <Table.Td>
                <b>{card && fullName(card)}</b>
                <br />
                {card && numberOf(card)}
              </Table.Td>
              <Table.Td>
                {card && [...addressLines(card).slice(1), card.phone].filter(Boolean).join(', ')}
              </Table.Td>
            </Table.Tr>
          ))}
        </Table.Tbody>
      </Table>
      <Text c="dimmed">
        {t('samePerson.kept', 'Votre réponse est retenue : la question ne sera plus posée pour ces fiches.')}
      </Text>
      <Group justify="end" gap="sm">
        <Button variant="default" data-autofocus onClick={() => props.onAnswer(false)}>
          {t('samePerson.no', 'Non, deux personnes')}
        </Button>
        <Button onClick={() => props.onAnswer(true)}>
          {t('addOrUpdatePatient.isSamePerson', 'Oui, la même')}
        </Button>
      </Group>
    </Stack>
  );
}

type Wanted = InputOf<'bring-patient'>;

/** Copies a colleague's card to a doctor, after asking where a card there may be the same person's. */
export async function bringPatient(
  wanted: Wanted,
  doctor: string | undefined,
): Promise<AnswerOf<'bring-patient'>> {
  try {
    return await makeRequest('bring-patient', wanted, doctor);
  } catch (error) {
    if (!(error instanceof Refusal && error.code === 'same_person_unknown')) throw error;
    const own = error.detail as unknown as Place;
    const other = { doctorCode: wanted.fromDoctor, patientId: wanted.patientId };
    if ((await askSamePerson({ own, other })) === null) throw error;
    return bringPatient(wanted, doctor);
  }
}

/** The user has no account at the colleague whose card it is. */
export const isUnreadable = (error: unknown): boolean =>
  error instanceof Refusal && error.code === 'target_doctor_unauthorized';

export function useBringPatient(): (wanted: Wanted) => Promise<AnswerOf<'bring-patient'>> {
  const doctor = use(WindowDoctor);
  return (wanted) => bringPatient(wanted, doctor);
}
