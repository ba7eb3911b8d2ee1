/** What a relative is to a person, each with what the person is to him. */
const reverses = {
  parent: 'child',
  child: 'parent',
  sibling: 'sibling',
  spouse: 'spouse',
  grandparent: 'grandchild',
  grandchild: 'grandparent',
  uncle_aunt: 'nephew_niece',
  nephew_niece: 'uncle_aunt',
  cousin: 'cousin',
  guardian: 'ward',
  ward: 'guardian',
  other: 'other',
} as const;

export type RelationType = keyof typeof reverses;

/** In the order in which forms offer them. */
export const relationTypes = Object.keys(reverses) as [RelationType, ...RelationType[]];

export const isRelationType = (type: string): type is RelationType => Object.hasOwn(reverses, type);

/** Returns the same relation seen from the other side. An unknown type from an old database is returned unchanged. */
export function reverseRelation<Type extends string>(type: Type): Type | RelationType {
  return isRelationType(type) ? reverses[type] : type;
}
