/** The level that owns a collection. One of level `BROWSER` has the owner "browser". */
export const OwnershipLevel = { USER: 0, KNOWLEDGEBASE: 1, BROWSER: 2 } as const;
export type OwnershipLevel = (typeof OwnershipLevel)[keyof typeof OwnershipLevel];

/** Where the collections of a knowledge base are stored. `None` is for those that live in memory only. */
export const DatabaseStoreType = { IndexedDb: 0, Sqlite: 1, None: 2 } as const;
export type DatabaseStoreType = (typeof DatabaseStoreType)[keyof typeof DatabaseStoreType];
