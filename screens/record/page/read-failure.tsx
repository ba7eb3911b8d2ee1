import { Anchor, Group, Text } from '@mantine/core';
import { IconAlertTriangle } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';

/** Says which part of the record couldn't be read, so that its absence isn't taken for "nothing to report". */
export function ReadFailure({
  retry,
  ...about
}: { retry(): unknown } & ({ part: string } | { message: string })) {
  const { t } = useTranslation();
  return (
    <Group role="alert" gap="xs" wrap="nowrap" align="start" py="xs" c="var(--mantine-color-error)">
      <IconAlertTriangle size={16} style={{ flexShrink: 0 }} />
      <Text size="xs">
        {'message' in about ? about.message : t('record.readFailed', 'Lecture impossible : {{part}}.', about)}{' '}
        <Anchor component="button" type="button" size="xs" underline="always" onClick={() => retry()}>
          {t('ui.retry', 'Réessayer')}
        </Anchor>
      </Text>
    </Group>
  );
}
