import { Anchor } from '@mantine/core';
import type { ReactNode } from 'react';
import { useAnswer } from '../data/operations.ts';

/** A hint that leads to the eHealth portal, where its address is known. */
export function OnEsantePortal({ children }: { children: ReactNode }) {
  const { data: address } = useAnswer('get-esante-portal', {});
  if (!address) return children;
  return (
    <Anchor href={address} target="_blank" inherit>
      {children}
    </Anchor>
  );
}
