import { Badge } from '@mantine/core';

/** Whether a lab result is complete. Green or orange text would be too faint on its tint. */
export const LabStatus = ({ status }: { status?: string | null }) =>
  status && (
    <Badge flex="none" c="var(--mantine-color-text)" color={status === 'Complet' ? 'green' : 'orange'}>
      {status}
    </Badge>
  );
