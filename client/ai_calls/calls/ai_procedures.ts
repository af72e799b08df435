/*
 * Splits an AI procedure into a server half and a client half. Defining one stores the server half
 * in a map, for lookup by name, and gives back the function that pages call. That function runs
 * the client half, which gets a `callServer` to reach the other side; the feature switch is
 * checked there, before a request goes out.
 */
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { type AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { AiContext, type RpcContext } from "./ai_context.ts";
import type { AboutNotes } from "./may_use_ai.ts";
import { type RpcReply, runRpcCallAsCurrentUser } from "./procedures.ts";

type Arguments = Record<string, unknown>;
type ServerProcedure = (args: any, context: RpcContext) => Promise<RpcReply>;

const proceduresByName = new Map<string, ServerProcedure>();

/** For the side that runs procedures. Pages ask the backend for them. */
function registerServerRpcCall(name: string, run: ServerProcedure): void {
  // Without this, a second definition under the same name would silently replace the first in the
  // map.
  if (proceduresByName.has(name)) throw new Error(`${name} server rpc call already registered`);
  proceduresByName.set(name, run);
}

export const findServerRpcCall = (name: string): ServerProcedure | undefined => proceduresByName.get(name);

interface AiProcedure<Args extends Arguments, Reply extends object, Result> {
  name: string;
  /** The switch that governs it. */
  feature: AiFeature;
  runOnServer(args: Args, aiContext: AiContext, context: RpcContext): Promise<Reply>;
  runOnClient(args: Args, callServer: (args: Args) => Promise<RpcReply>): Promise<Result>;
}

/** Work with AI that is written once: what the server does, and what a page makes of it. Answers the function for pages. */
export function defineAiRpcCall<Args extends Arguments, Reply extends object, Result>({
  name,
  feature,
  runOnServer,
  runOnClient,
}: AiProcedure<Args, Reply, Result>): (args: Args, about: AboutNotes) => Promise<Result> {
  registerServerRpcCall(name, async (args: Args, context) => {
    const aiContext = AiContext.fromRpcContext(context);
    const result = await runOnServer(args, aiContext, context);
    // 100,000 millicents are one dollar: 2,500 are logged as $0.025.
    console.log(`Total Cost: $${aiContext.totalCostInMillicents / 100_000}`);
    // The context is serialized only once `runOnServer` has finished. The reply is spread last, so
    // a field of its own called `collectionJSON` would win.
    return { status: 200, data: { collectionJSON: aiContext.toJSON(), ...result } };
  });
  return (args, about) =>
    runOnClient(args, async (body) => {
      // Checked at each use of `callServer`, not when the page's function is called: a client half
      // that answers without the server never gets here.
      if (!Tracker.nonreactive(() => enableAIFeatures(feature))) {
        const text = `Attempted to make an AI call to RPC ${name}, but AI features are disabled in your settings. Call was aborted, no data has been sent to an AI provider.`;
        reportErrorToSentry(text);
        throw new Error(text);
      }
      return runRpcCallAsCurrentUser({ name, feature, body, about });
    });
}
