import { useQuery } from '@tanstack/react-query';
import { queryClient } from '../../data/operations.ts';
import { type InviteData, type InviteScope, loadInvitations } from './load.ts';

/** What the page shows. It is read anew only when the user or an action asks for it. */
export function useInvitations(scope: InviteScope) {
  const queryKey = ['invitations', { isPractice: scope.isPractice }, scope.doctor ?? null];
  const query = useQuery({
    queryKey,
    queryFn: () => loadInvitations(scope, queryClient.getQueryData<InviteData>(queryKey)),
    staleTime: Infinity,
    // The next visit to the page starts afresh.
    gcTime: 0,
    structuralSharing: false,
  });
  const change = (changed: (data: InviteData) => Partial<InviteData>) =>
    queryClient.setQueryData<InviteData>(queryKey, (data) => data && { ...data, ...changed(data) });
  return { query, change };
}
