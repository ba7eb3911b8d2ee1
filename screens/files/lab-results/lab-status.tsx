import { Badge } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { text } from '../../data/text.ts';

/** The words of the laboratories, which are stored as they come. */
const labels = new Map([
  ['Complet', text('labStatus.complete', 'Complet')],
  ['Partiel', text('labStatus.partial', 'Partiel')],
]);

interface Props {
  status?: string | null;
  /** The report is French in every language. */
  isInReport?: boolean;
}

/** Whether a lab result is complete. Green or orange text would be too faint on its tint. */
export function LabStatus({ status, isInReport }: Props) {
  const { t } = useTranslation();
  if (!status) return null;
  const label = isInReport ? undefined : labels.get(status);
  return (
    <Badge flex="none" c="var(--mantine-color-text)" color={status === 'Complet' ? 'green' : 'orange'}>
      {label ? t(label.key, label.french) : status}
    </Badge>
  );
}
