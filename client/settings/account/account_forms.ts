/* What accounts, sharing and invitations exchange with a backend. The texts are stored there: never change one. */

const KnowledgeBaseRole = { ADMIN: "admin", EDIT: "edit" } as const;
export type KnowledgeBaseRole = (typeof KnowledgeBaseRole)[keyof typeof KnowledgeBaseRole];

const InvitationStatus = { PENDING: "pending", ACCEPTED: "accepted", REJECTED: "rejected" } as const;
export type InvitationStatus = (typeof InvitationStatus)[keyof typeof InvitationStatus];

export const INVITABLE_ENTITY_TYPES = ["group"] as const;

/** Has a letter, and nothing that could make an address or markup of it. */
export const personNamePattern = /^(?=.*\p{L})[\p{L}\p{M}\p{N}\s,.'()-]+$/su;

const IPV4 = /^(?:(?:25[0-5]|2[0-4]\d|1\d\d|[1-9]?\d)(?:\.(?!$)|$)){4}$/;

export const ipAddressSchema = {
  /** An address of version 4 or 6, without the blanks around it. Throws for anything else. */
  parse(value: unknown): string {
    const text = typeof value === "string" ? value.trim() : "";
    if (IPV4.test(text) || (/^[\da-f:.]+$/i.test(text) && URL.canParse(`http://[${text}]`))) return text;
    throw new Error("Invalid IP address");
  },
};

const JOB_OFFERS: readonly { title: string; url: string }[] = [];
export const hasJobOffers = (): boolean => JOB_OFFERS.length > 0;
