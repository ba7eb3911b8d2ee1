/*
 * Shows a command with a button that copies it and says so for a second and a half.
 */
import { Button, Code, CopyButton, Group } from '@mantine/core';
import { useTranslation } from 'react-i18next';

export function CopyableCommand({ command }: { command: string }) {
  const { t } = useTranslation();
  // The block wraps anywhere, so a long command stays readable in full. Wrapping only affects the
  // display: the button copies the string itself, without added line breaks.
  return (
    <Group align="center" gap="sm">
      <Code block style={{ whiteSpace: 'pre-wrap', overflowWrap: 'anywhere' }}>
        {command}
      </Code>
      <CopyButton value={command} timeout={1500}>
        {({ copied, copy }) => (
          <Button variant="default" size="xs" onClick={copy}>
            {copied ? t('patientCopy.copied', 'Copié') : t('serviceStep.copy', 'Copier')}
          </Button>
        )}
      </CopyButton>
    </Group>
  );
}
