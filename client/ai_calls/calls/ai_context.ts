import { Accounts } from "#client/settings/account/accounts.ts";
import type { AiUsage } from "./ai_call.ts";

/** On whose behalf a procedure runs. */
export interface RpcContext {
  userId: string | undefined;
  /** Only known where the procedure runs for somebody else. */
  ip: string | null;
}

export interface AiDebugEntry {
  title: string;
  /** Can be written as JSON. */
  info: unknown;
}

/** Goes through several calls that serve one request: what happened in them, and what they cost together. */
export class AiContext {
  readonly debugInfoCollection: AiDebugEntry[] = [];
  totalCostInMillicents = 0;

  private constructor(readonly userId: string | undefined) {}

  static forCurrentUser(): AiContext {
    return new AiContext(Accounts.userId());
  }

  static fromRpcContext({ userId }: RpcContext): AiContext {
    return new AiContext(userId);
  }

  addDebugInfo(title: string, info: unknown): void {
    this.debugInfoCollection.push({ title, info });
  }

  addPromptCall(promptName: string, usage: AiUsage | undefined): void {
    const costs = Object.values(usage?.cost_breakdown ?? {}).filter((cost) => Number.isFinite(cost) && cost > 0);
    this.totalCostInMillicents += costs.reduce((sum, cost) => sum + cost, 0);
    this.addDebugInfo(promptName, usage ?? null);
  }

  toJSON(): { debugInfoCollection: AiDebugEntry[]; totalCostInMillicents: number } {
    const { debugInfoCollection, totalCostInMillicents } = this;
    return { debugInfoCollection, totalCostInMillicents };
  }
}
