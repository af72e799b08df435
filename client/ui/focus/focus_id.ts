// The paths themselves are records, which notes may name too.
export * from "#client/records/focus_id.ts";
