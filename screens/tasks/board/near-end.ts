import type { UIEvent } from 'react';

/** For a list's `onScroll`: shows more when its end comes near. */
export const nearEnd =
  (showMore: () => void) =>
  ({ currentTarget: { scrollTop, scrollHeight, clientHeight } }: UIEvent): void => {
    if (scrollTop + clientHeight > scrollHeight - 400) showMore();
  };
