import { Badge } from '@mantine/core';
import type { TFunction } from 'i18next';
import { useTranslation } from 'react-i18next';
import { text } from '../../data/text.ts';

/** The words of the laboratories, which are stored as they come. */
const labels = new Map([
  ['Complet', text('labStatus.complete', 'Complet')],
  ['Partiel', text('labStatus.partial', 'Partiel')],
]);

export function shownLabStatus(status: string, t: TFunction): string {
  const label = labels.get(status);
  return label ? t(label.key, label.french) : status;
}

interface Props {
  status?: string | null;
  /** The report is French in every language. */
  isInReport?: boolean;
}

/** Whether a lab result is complete. Green or orange text would be too faint on its tint. */
export function LabStatus({ status, isInReport }: Props) {
  const { t } = useTranslation();
  if (!status) return null;
  return (
    <Badge flex="none" c="var(--mantine-color-text)" color={status === 'Complet' ? 'green' : 'orange'}>
      {isInReport ? status : shownLabStatus(status, t)}
    </Badge>
  );
}
