import { Stack, Title } from '@mantine/core';
import type { ReactNode } from 'react';
import classes from './section.module.css';

/** Settings that belong together: their name at the left, the fields beside it. */
export function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className={classes.section}>
      <Title order={2}>{title}</Title>
      <Stack>{children}</Stack>
    </section>
  );
}
