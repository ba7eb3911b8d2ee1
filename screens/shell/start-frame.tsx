import { Container } from '@mantine/core';
import type { ReactNode } from 'react';
import classes from './start-frame.module.css';

/** The quiet frame of the first steps: every question stands at the same place of the window. */
export function StartFrame({ inShell, children }: { inShell?: boolean; children: ReactNode }) {
  const Frame = inShell ? 'div' : 'main';
  return (
    <Frame className={classes.frame}>
      <Container size="28rem" w="100%">
        <p className={classes.name}>Vuzo</p>
        {children}
      </Container>
    </Frame>
  );
}
