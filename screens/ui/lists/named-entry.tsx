import { Box } from '@mantine/core';
import type { ComponentProps } from 'react';

/** An entry of a list that has buttons. On entering it, a screen reader says whose they are. */
export function NamedEntry({ name, children, ...entry }: ComponentProps<'li'> & { name: string }) {
  return (
    <li {...entry}>
      <Box role="group" aria-label={name} display="contents">
        {children}
      </Box>
    </li>
  );
}
