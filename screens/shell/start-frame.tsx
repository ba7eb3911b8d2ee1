import { Container } from '@mantine/core';
import type { ReactNode } from 'react';
import classes from './start-frame.module.css';

interface Props {
  inShell?: boolean;
  /** For a page with sections or tables. */
  isWide?: boolean;
  children: ReactNode;
}

/** The quiet frame of the first steps: every question stands at the same place of the window. */
export function StartFrame({ inShell, isWide, children }: Props) {
  const Frame = inShell ? 'div' : 'main';
  return (
    <Frame className={classes.frame} data-wide={isWide}>
      <Container size={isWide ? '64rem' : '28rem'} w="100%">
        <p className={classes.name}>Vuzo</p>
        {children}
      </Container>
    </Frame>
  );
}
