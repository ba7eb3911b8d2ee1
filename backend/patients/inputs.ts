import { z } from 'zod';

/** Invalid items of a list are dropped, and the rest is accepted. */
export const usableOf = <Item extends z.ZodType>(item: Item) =>
  z.preprocess(
    (given) => (Array.isArray(given) ? given.filter((each) => item.safeParse(each).success) : undefined),
    z.array(item).optional(),
  ) as unknown as z.ZodOptional<z.ZodArray<Item>>;
