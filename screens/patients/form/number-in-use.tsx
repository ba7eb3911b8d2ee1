import { Alert, Button, Group, Stack, Text } from '@mantine/core';
import { IconAlertTriangle } from '@tabler/icons-react';
import { type MouseEvent, useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { fullName, joined } from '#shared/documents/people.ts';
import { notifyError } from '../../data/notifications.ts';
import { type AnswerOf, useAnswer } from '../../data/operations.ts';
import { isUnreadable, useBringPatient } from '../practice/same-person.tsx';
import { numberOf } from '../search/patient-line.tsx';
import { useRestoreCard } from './restore-card.ts';

type Holder = Extract<AnswerOf<'create-patient'>, object>['conflicts'][0];

/** Shows whose card already has the number. For a new patient, it usually is the card that was wanted. */
export function NumberInUse(props: {
  holders: readonly Holder[];
  isNumbered: boolean;
  onChosen?(patientId: number): void;
  /** A colleague's card is that of the typed person, who gets one here from what was typed. */
  onSamePerson?(): void;
  /** The same for a colleague's card that was chosen, but that the user may not read. */
  onUnreadable?(): void;
  /** None of them is meant. */
  onNamesake?(event: MouseEvent<HTMLButtonElement>): void;
}) {
  const { t } = useTranslation();
  const bring = useBringPatient();
  const ids = props.holders.flatMap(({ doctorCode, patientId }) => (doctorCode ? [] : patientId));
  const cards = useAnswer('get-patients-by-ids', { ids }).data;
  /** What tells a card of this doctor from its namesakes. */
  const detailsOf = ({ doctorCode, patientId }: Holder) => {
    const card = doctorCode ? undefined : cards?.find(({ id }) => id === patientId);
    return card ? [numberOf(card), card.phone, card.city] : [];
  };
  // Focus the notice, not a button, so that a second Enter chooses nothing.
  const notice = useRef<HTMLDivElement>(null);
  useEffect(() => notice.current?.focus(), [props.holders]);
  const restore = useRestoreCard();
  const choose = async ({ doctorCode: fromDoctor, patientId, mayBeSame, deleted }: Holder) => {
    try {
      if (deleted) await restore(patientId);
      const card = fromDoctor ? await bring({ fromDoctor, patientId }) : { patientId };
      props.onChosen?.(card.patientId);
    } catch (error) {
      if (mayBeSame && props.onUnreadable && isUnreadable(error)) props.onUnreadable();
      else notifyError(error);
    }
  };
  return (
    <Alert ref={notice} tabIndex={-1} color="orange" icon={<IconAlertTriangle />} role="alert">
      <Text fw={600}>
        {props.isNumbered
          ? t('patient.duplicateMatriculeError', 'Ce matricule a déjà une fiche')
          : t(
              'patient.duplicateUniqueNumberError',
              'Une personne de ce nom, née le même jour, a déjà une fiche',
            )}
      </Text>
      <Stack gap="xs" mt="xs" align="start">
        {props.holders.map((holder) => (
          <Group key={`${holder.doctorCode} ${holder.patientId}`} gap="sm">
            <Text>
              {joined(' · ', fullName(holder), holder.doctorName, ...detailsOf(holder))}
              {holder.deleted && ` · ${t('patient.removedCard', 'fiche supprimée')}`}
            </Text>
            {props.onSamePerson && holder.mayBeSame ? (
              <Button size="compact-sm" variant="default" onClick={props.onSamePerson}>
                {t('patient.isSamePerson', 'C’est la même personne')}
              </Button>
            ) : (
              props.onChosen &&
              (!holder.deleted || holder.isSame) && (
                <Button size="compact-sm" variant="default" onClick={() => choose(holder)}>
                  {holder.deleted
                    ? t('deletedPatients.restore', 'Restaurer')
                    : t('patient.takeCard', 'Utiliser cette fiche')}
                </Button>
              )
            )}
          </Group>
        ))}
        {props.onNamesake && (
          <Button size="compact-sm" variant="default" onClick={props.onNamesake}>
            {t('patient.isNamesake', 'Créer la fiche d’une autre personne')}
          </Button>
        )}
      </Stack>
    </Alert>
  );
}
