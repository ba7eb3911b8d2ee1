/*
 * Renders one line per demo person, with the password beside the name.
 */
import { Code, Group, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { AnswerOf } from '../data/operations.ts';

/** Who works in the demo practice, and how each signs in. */
export function DemoPasswords({ people }: { people: NonNullable<AnswerOf<'get-demo-people'>> }) {
  const { t } = useTranslation();
  // The key of each entry is the role. Just the secretary gets it written after the name; other
  // roles show the name alone.
  return Object.entries(people).map(([role, { name, password }]) => (
    <Group key={role} justify="space-between">
      <Text>{role === 'secretary' ? `${name}, ${t('demo.secretary', 'secrétaire')}` : name}</Text>
      <Code fz="sm" bg="var(--surface)">
        {password}
      </Code>
    </Group>
  ));
}
