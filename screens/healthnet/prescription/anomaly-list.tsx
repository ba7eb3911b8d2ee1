/*
 * Draws one line per anomaly and leaves out whichever of type, code and motif is empty; an empty
 * list draws nothing. A type that contains "refus" in any letter case, such as "Refusé", gets a
 * red badge, and any other a gray one.
 */
import { Badge, Group, Stack, Text } from '@mantine/core';
import type { HealthNetAnomaly } from '#shared/healthnet/records.ts';

/** What the CNS objects to, in its own words. */
export function AnomalyList({ anomalies }: { anomalies: readonly HealthNetAnomaly[] }) {
  if (!anomalies.length) return null;
  return (
    <Stack gap="xs">
      {anomalies.map(({ type, code, motif }, index) => (
        <Group key={index} gap="xs">
          {type && (
            <Badge variant="outline" color={/refus/i.test(type) ? 'red' : 'gray'}>
              {type}
            </Badge>
          )}
          {code && (
            <Text size="sm" fw={600}>
              {code}
            </Text>
          )}
          {motif && (
            <Text size="sm" flex="1 1 10rem">
              {motif}
            </Text>
          )}
        </Group>
      ))}
    </Stack>
  );
}
