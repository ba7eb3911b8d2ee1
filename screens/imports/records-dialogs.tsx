import { Divider, Stack, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { useAnswer } from '../data/operations.ts';
import { Dialog } from '../ui/dialog.tsx';
import { Answered, Empty, type QueryState } from '../ui/states.tsx';

interface Props {
  id: number;
  name: string;
  onClose(): void;
}

/** What the export has of a person. */
export const PersonRecordsDialog = ({ id, ...props }: Props) => (
  <Records {...props} records={useAnswer('get-import-person-records', { id })} />
);

/** What a patient has here, as far as it helps to tell who he is. */
export function PatientRecordsDialog({ id, ...props }: Props) {
  const [visits, prescriptions] = (['consultations', 'prescriptions'] as const).map((category) =>
    useAnswer('get-patient-usage-details', { id, category }),
  );
  const both = visits!.data && prescriptions!.data && [...visits!.data, ...prescriptions!.data];
  const records = both
    ?.map(({ date, title, text }) => ({ at: date ?? '', text: [title, text].filter(Boolean).join('\n') }))
    .sort((one, other) => other.at.localeCompare(one.at));
  return <Records {...props} records={{ ...visits!, data: records }} />;
}

function Records({
  name,
  records,
  onClose,
}: Omit<Props, 'id'> & { records: QueryState<{ at: string; text: string }[]> }) {
  const { t } = useTranslation();
  return (
    <Dialog size="form" title={name} onClose={onClose} closeOnClickOutside>
      <Answered by={records} empty={<Empty>{t('imports.nothingFound', 'Rien trouvé.')}</Empty>}>
        {(all) => (
          <Stack mah="65vh" style={{ overflowY: 'auto' }}>
            {all.map(({ at, text }, index) => (
              <div key={index}>
                {index > 0 && <Divider mb="md" />}
                <Text c="dimmed">{printedDay(at)}</Text>
                <Text style={{ whiteSpace: 'pre-wrap' }}>{text}</Text>
              </div>
            ))}
          </Stack>
        )}
      </Answered>
    </Dialog>
  );
}
