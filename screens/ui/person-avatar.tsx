import { Avatar } from '@mantine/core';

/** A person's or doctor's photo, or the initials. */
export function PersonAvatar({ name, photo, size }: { name: string; photo?: string | null; size: number }) {
  return <Avatar src={photo || null} name={withoutTitle(name)} size={size} color="petrol" alt="" />;
}

export const withoutTitle = (name: string) => name.replace(/^(mme|monsieur|dentiste|docteur|dr\.?)\s+/i, '');
