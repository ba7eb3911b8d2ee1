/*
 * Lists the cards that conflict with the one being saved and lets the user take one of them
 * instead. The conflicts arrive as props, and a choice ends in `onChosen` with the id of the card
 * to go on with. Without `onChosen`, or for a deleted card, a line shows no button and only
 * informs.
 */
import { Alert, Button, Group, Stack, Text } from '@mantine/core';
import { IconAlertTriangle } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { joined } from '#shared/documents/people.ts';
import { type AnswerOf, useRequest } from '../ui/data.ts';
import { tellFailed } from '../ui/notice.ts';

/**
 * `Extract` leaves out the answers that are no objects, so that `conflicts` can be looked up on
 * the rest.
 */
type Holder = Extract<AnswerOf<'create-patient'>, object>['conflicts'][0];

/** Whose card stands in the way. For a new patient it mostly is the very card that was wanted. */
export function NumberInUse(props: {
  holders: readonly Holder[];
  isNumbered: boolean;
  onChosen?(patientId: number): void;
}) {
  const { t } = useTranslation();
  const request = useRequest();
  const choose = async ({ doctorCode: fromDoctor, patientId }: Holder) => {
    try {
      // A holder with a doctor code is first brought over by the request, and the id in its answer
      // is passed on, not the holder's. Without a code, holder 12 is passed on as 12 with no
      // request.
      const card = fromDoctor ? await request('bring-patient', { fromDoctor, patientId }) : { patientId };
      props.onChosen?.(card.patientId);
    } catch (error) {
      tellFailed(error);
    }
  };
  return (
    <Alert color="orange" icon={<IconAlertTriangle />} role="alert">
      <Text fw={600}>
        {props.isNumbered
          ? t('patient.duplicateMatriculeError', 'Ce matricule a déjà une fiche')
          : t(
              'patient.duplicateUniqueNumberError',
              'Une personne de ce nom, née le même jour, a déjà une fiche',
            )}
      </Text>
      <Stack gap="xs">
        {props.holders.map((holder) => (
          <Group key={`${holder.doctorCode} ${holder.patientId}`} gap="sm">
            <Text>
              {joined(' ', holder.surname, holder.name)}
              {holder.doctorName && ` · ${holder.doctorName}`}
              {holder.deleted && ` · ${t('patient.removedCard', 'fiche supprimée')}`}
            </Text>
            {props.onChosen && !holder.deleted && (
              <Button size="compact-sm" variant="default" onClick={() => choose(holder)}>
                {t('patient.takeCard', 'Utiliser cette fiche')}
              </Button>
            )}
          </Group>
        ))}
      </Stack>
    </Alert>
  );
}
