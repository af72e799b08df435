export interface DomainErrorFields {
  statusCode: number;
  code: string;
  message?: string;
  extensions?: Record<string, unknown>;
  ignoreSentry?: boolean;
}

/** An error that a backend answered with, or a request that never got an answer. */
export class DomainError extends Error {
  override readonly name = "DomainError";
  readonly statusCode: number;
  readonly code: string;
  readonly extensions?: Record<string, unknown>;
  /** The HTTP status of the answer that carried it. */
  transportStatusCode?: number;
  /** Keeps it out of the error reports. */
  ignoreSentry?: boolean;

  constructor(fields: DomainErrorFields);
  constructor(statusCode: number, code: string, message?: string, extensions?: Record<string, unknown>);
  constructor(first: DomainErrorFields | number, code = "", message = "", extensions?: Record<string, unknown>) {
    const fields = typeof first === "number" ? { statusCode: first, code, message, extensions } : first;
    super(fields.message ?? "");
    this.statusCode = fields.statusCode;
    this.code = fields.code;
    this.extensions = fields.extensions;
    if ("ignoreSentry" in fields) this.ignoreSentry = fields.ignoreSentry;
  }

  /** From the `error` record of an answer, or from whatever stands in its place. */
  static fromJSON(json: unknown): DomainError {
    const fields = (json !== null && typeof json === "object" ? json : {}) as Record<string, unknown>;
    const statusCode = Number.parseInt(String(fields.statusCode), 10);
    return new DomainError(
      Number.isNaN(statusCode) ? 500 : statusCode,
      fields.code === undefined ? "UNKNOWN_ERROR" : String(fields.code),
      fields.message === undefined ? "" : String(fields.message),
      typeof fields.extensions === "string"
        ? parseRecord(fields.extensions)
        : (fields.extensions as Record<string, unknown> | undefined),
    );
  }

  /** The shape in which an HTTP client's own errors carry the answer. */
  get response(): { data: { code: string; message: string }; status: number } {
    return { data: { code: this.code, message: this.message }, status: this.statusCode };
  }
}

function parseRecord(text: string): Record<string, unknown> {
  try {
    return JSON.parse(text);
  } catch {
    return {};
  }
}

/** What may be reported of a failed request: nothing of its content. */
export function summarizeRequestError(source: string, error: unknown) {
  const answer = error instanceof DomainError ? error : undefined;
  return {
    source,
    statusCode: answer?.transportStatusCode ?? answer?.statusCode,
    code: answer?.code,
    errorName: error instanceof Error ? error.name : undefined,
  };
}
