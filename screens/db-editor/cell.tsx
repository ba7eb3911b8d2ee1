import { Text } from '@mantine/core';

export type Value = string | number | null | undefined;

/** A database value: an empty text and none at all look different. */
export const Cell = ({ value }: { value: Value }) =>
  value === null ? (
    <Text span c="dimmed" size="sm">
      NULL
    </Text>
  ) : (
    value
  );
