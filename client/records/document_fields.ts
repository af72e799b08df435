/** A document as it is stored: an open record whose `_id` names it within its collection and knowledge base. */
export interface StoredDocument {
  _id: string;
  owner?: string;
  [field: string]: any;
}

/**
 * The bookkeeping fields that documents of all collections share. The collections write them; everybody else only
 * reads. All times are in milliseconds.
 */
export const SyncFieldKeys = {
  /** The number that the graph index knows the document by. Zibs and cards have one; it is also a column of its own. */
  X_NUMBER_ID: "x",
  /** The last write of any kind on this device. The graph index reads again what changed since it was stored. */
  Y_LAST_LOCAL_TIME: "y",
  /** The same, but only writes made after the first synchronisation had ended. */
  O_LAST_LOCAL_TIME_NOT_FIRST_SYNC: "o",
  M_CREATION_OR_LAST_UNDELETE_TIME: "m",
  /** The last change that the user made or would notice. */
  U_LAST_UPDATE_TIME: "u",
  /** The last edit that other devices have to hear of. Uploads run in its order, then by id. */
  P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER: "p",
  /**
   * By text: when the one had been written that stood there before the first edit that is not sent yet, and under which time
   * the last edit waits for its upload.
   */
  B_UNSENT_TEXTS: "b",
  S_LAST_RECEIVED_BY_SERVER_TIME: "s",
  V_VERSION_KEY: "v",
  /** The version of the fields that are computed from others. */
  Z_DERIVED_FIELD_VERSIONS: "z",
} as const;

/** The same with their types. */
export type Bookkeeping = {
  [Key in (typeof SyncFieldKeys)[keyof typeof SyncFieldKeys]]?: Key extends typeof SyncFieldKeys.B_UNSENT_TEXTS
    ? Record<string, [heardUntil: number, uploadTime: number]>
    : number;
};

export const {
  X_NUMBER_ID,
  Y_LAST_LOCAL_TIME,
  O_LAST_LOCAL_TIME_NOT_FIRST_SYNC,
  M_CREATION_OR_LAST_UNDELETE_TIME,
  U_LAST_UPDATE_TIME,
  P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER,
  B_UNSENT_TEXTS,
  V_VERSION_KEY,
  Z_DERIVED_FIELD_VERSIONS,
} = SyncFieldKeys;

/** What new documents get as their `Z_DERIVED_FIELD_VERSIONS`. */
export const DERIVED_FIELD_VERSION = 3;

/** Set in the tables of removed documents only. */
export const DELETED_AT = "deletedAt";

/** When a Zib's key and value were last written, apart from its other fields. */
export const LastUpdatedTimeFields = {
  KEY_LAST_UPDATED_TIME: "key,u",
  VALUE_LAST_UPDATED_TIME: "value,u",
} as const;
