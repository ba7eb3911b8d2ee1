/*
 * Shows a titled text beside a button that gets the same text, keeping its spaces and line breaks
 * and breaking long words that would overflow.
 */
import { Group, Stack, Text, Title } from '@mantine/core';
import { CopyButton } from './copy-button.tsx';

/** What somebody typed and can only be copied now. */
export function TextToCopy({ title, text }: { title: string; text: string }) {
  return (
    <Stack component="section" gap="xs" aria-label={title}>
      <Group justify="space-between">
        <Title order={3}>{title}</Title>
        <CopyButton text={text} />
      </Group>
      <Text style={{ whiteSpace: 'pre-wrap', overflowWrap: 'anywhere' }}>{text}</Text>
    </Stack>
  );
}
