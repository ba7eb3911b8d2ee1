import { Text } from '@mantine/core';

/** A code and what it stands for, on one line of a list. */
export const CodeLine = ({ code, label }: { code: string; label: string }) => (
  <Text flex={1}>
    <b>{code}</b> {label}
  </Text>
);
