/*
 * Shows, in a dialog, the entries of one category that depend on a card. `UsageDetails` builds the
 * title from the category's label and the doctor's name, then passes the card's place on to
 * `Items`, which loads the entries and renders them with a divider between them.
 */
import { Divider, Stack, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { useAnswer } from '../../data/operations.ts';
import { useDoctorName } from '../../shell/context.ts';
import { withReadableMeasures } from '../../ui/measures-line.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import type { CardPlace } from './card-comparison.tsx';
import { type UsageCategory, usageNames } from './usage-names.ts';

interface Props {
  of: CardPlace & { category: UsageCategory };
  onClose(): void;
}

/** Lists what depends on a card, to be read before it is deleted. */
export function UsageDetails({ of, onClose }: Props) {
  const { t } = useTranslation();
  const nameOf = useDoctorName();
  const name = usageNames[of.category];
  return (
    <Dialog
      onClose={onClose}
      closeOnClickOutside
      title={`${t(name.key, name.french)} · ${nameOf(of.doctorCode)}`}
      size="form"
    >
      <Items {...of} />
    </Dialog>
  );
}

/**
 * An entry without a title is headed by its number, such as #12. The key joins title and id, so
 * entries sharing one of the two stay distinct. `pre-wrap` keeps the line breaks of the stored
 * text.
 */
function Items({ doctorCode, patientId, category }: Props['of']) {
  const { t } = useTranslation();
  // The request goes to the doctor who holds the card, so `patientId` and `doctorCode` must come
  // from the same card.
  const items = useAnswer('get-patient-usage-details', { id: patientId, category }, { doctor: doctorCode });
  return (
    <Answered by={items}>
      {(all) => (
        <Stack>
          {all.map((item, index) => (
            <div key={`${item.title} ${item.id}`}>
              {index > 0 && <Divider mb="md" />}
              <Text fw={600}>
                {item.title ?? `#${item.id}`}{' '}
                <Text span c="dimmed" fw={400}>
                  {printedDay(item.date)}
                </Text>
              </Text>
              <Text style={{ whiteSpace: 'pre-wrap' }}>{withReadableMeasures(item.text ?? '', t)}</Text>
            </div>
          ))}
        </Stack>
      )}
    </Answered>
  );
}
