/* What accounts, sharing and invitations exchange with a backend. The texts are stored there: never change one. */

export const KnowledgeBaseRole = { ADMIN: "admin", EDIT: "edit" } as const;
export type KnowledgeBaseRole = (typeof KnowledgeBaseRole)[keyof typeof KnowledgeBaseRole];

export const InvitationStatus = { PENDING: "pending", ACCEPTED: "accepted", REJECTED: "rejected" } as const;
export type InvitationStatus = (typeof InvitationStatus)[keyof typeof InvitationStatus];

export const INVITABLE_ENTITY_TYPES = ["group"] as const;

/** Has a letter, and nothing that could make an address or markup of it. */
export const personNamePattern = /^(?=.*\p{L})[\p{L}\p{M}\p{N}\s,.'()-]+$/su;
