import { Stack, Title } from '@mantine/core';
import type { ReactNode } from 'react';
import classes from './section.module.css';

/** A group of settings: its title at the left, the fields beside it. */
export function Section({
  title,
  wide,
  children,
}: {
  title: string;
  /** For a table, which needs all the room there is. "full" puts it under the title. */
  wide?: boolean | 'full';
  children: ReactNode;
}) {
  return (
    <section className={classes.section} data-wide={wide}>
      <Title order={2}>{title}</Title>
      <Stack gap="lg">{children}</Stack>
    </section>
  );
}
