import drawingsUrl from '@tabler/icons/tabler-nodes-outline.json?url';
import { createReactComponent, type Icon, type IconNode } from '@tabler/icons-react';
import { useQuery } from '@tanstack/react-query';

/** Every icon by its name, as "IconEye". The set is large, so it is loaded only once somebody wants it. */
export const useIconSet = (isWanted: boolean): ReadonlyMap<string, Icon> | undefined =>
  useQuery({ queryKey: ['icon-set'], queryFn: loadIconSet, enabled: isWanted, staleTime: Infinity }).data;

async function loadIconSet(): Promise<Map<string, Icon>> {
  const drawings: Record<string, IconNode> = await (await fetch(drawingsUrl)).json();
  // The plainest icons have the shortest names.
  const entries = Object.entries(drawings).sort(([one], [other]) => one.length - other.length);
  return new Map(
    entries.map(([kebab, drawing]) => {
      const name = `Icon${kebab.replace(/(^|-)./g, (start) => start.slice(-1).toUpperCase())}`;
      return [name, createReactComponent('outline', kebab, name, drawing)];
    }),
  );
}
