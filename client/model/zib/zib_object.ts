import { SyncFieldKeys } from "#client/records/document_fields.ts";
import { type ZibDocument, ZibFieldKeys, type ZibFields } from "#client/records/zib_fields.ts";
import { ownsLocalStore } from "#client/storage/locks/storage_mode.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { heavyWorkerMethods } from "../needs.ts";

/**
 * A Zib with everything that can be done with it. It is the stored document itself, so whoever holds one sees each change
 * until the Zib is removed. Collections make them; nobody else calls the constructor.
 *
 * Its methods come in families, a file each, which register with `defineZibMethods` and add their interface to this one.
 * Families meet through `this` only.
 */
// biome-ignore lint/suspicious/noUnsafeDeclarationMerging: the families define what the interface promises.
export class ZibObject {
  /** Copies the document. */
  constructor(document?: ZibDocument) {
    Object.assign(this, document);
  }

  /** The portal or document in whose outline the Zib is seen, on views made by `portalContext`. */
  declare readonly portalId?: string;
}
export interface ZibObject extends ZibFields {}

/** What collections make of a stored document: the document itself, with the methods. */
export function MakeZibObject(document: ZibDocument): ZibObject {
  for (const key in document) {
    // Records from elsewhere may carry any key. One that is named like a method would hide it.
    if (key in ZibObject.prototype) delete document[key];
  }
  return Object.setPrototypeOf(document, ZibObject.prototype);
}

interface MethodKinds<Family> {
  /** They change stored data. Each runs in a write guarantee of its own, so that its writes arrive as one. */
  write?: readonly (keyof Family & string)[];
  /** They always run in the heavy worker. What they take and answer must be plain data. */
  worker?: readonly (keyof Family & string)[];
}

/**
 * Gives every `ZibObject` the methods. Beside the call, the family adds its interface:
 * `declare module "../zib/zib_object.ts" { interface ZibObject extends TreeReading {} }`.
 */
export function defineZibMethods<Family extends object>(
  kinds: MethodKinds<Family>,
  methods: Family & ThisType<ZibObject>,
): void {
  defineMethods(ZibObject.prototype, kinds, methods);
}

type AsyncMethodName = {
  [Name in keyof ZibObject]-?: ZibObject[Name] extends (...args: never) => Promise<unknown> ? Name : never;
}[keyof ZibObject];

/** Methods that are announced, with what loads their code. */
export const awaitedMethods = new Map<string, () => Promise<unknown>>();

/** For methods whose code loads with the first call of one of them. What `load` imports defines them as usual. */
export function announceZibMethods(names: readonly AsyncMethodName[], load: () => Promise<unknown>): void {
  for (const name of names.filter((each) => !Object.hasOwn(ZibObject.prototype, each))) {
    const value: AnyMethod = async function (...args) {
      await load();
      if (awaitedMethods.has(name)) throw new Error(`The Zib method ${name} was announced and never defined`);
      return (this[name] as AnyMethod)(...args);
    };
    Object.defineProperty(ZibObject.prototype, name, { value, configurable: true, writable: true });
    awaitedMethods.set(name, load);
  }
}

/** The same as `defineZibMethods` for what can only be asked of a Zib as it is seen in a portal or document. */
export function definePortalMethods<Family extends object>(
  kinds: MethodKinds<Family>,
  methods: Family & ThisType<PortalView>,
): void {
  defineMethods(PortalView.prototype, kinds, methods);
}

/** A Zib as one portal, or the document whose root it is, shows it. Reads through to the Zib. */
export class PortalView extends ZibObject {
  readonly zib: ZibObject;
  override readonly portalId: string;

  constructor(zib: ZibObject, portalId: string) {
    super();
    this.zib = zib;
    this.portalId = portalId;
  }
}

const viewsByZib = new WeakMap<ZibObject, Map<string, PortalView>>();

/** The same view each time, so that memoised components recognise it. */
export function viewInPortal(zib: ZibObject, portalId: string): PortalView {
  const seen = zib instanceof PortalView ? zib.zib : zib;
  let views = viewsByZib.get(seen);
  if (!views) viewsByZib.set(seen, (views = new Map()));
  let view = views.get(portalId);
  if (!view) views.set(portalId, (view = new PortalView(seen, portalId)));
  return view;
}

const storedKeys = [...Object.values({ ...SyncFieldKeys, ...ZibFieldKeys }), "_id", "owner"] as const;
for (const key of storedKeys) {
  Object.defineProperty(PortalView.prototype, key, {
    get(this: PortalView) {
      return this.zib[key];
    },
  });
}

type AnyMethod = (this: ZibObject, ...args: any[]) => any;

function defineMethods<Family extends object>(target: object, kinds: MethodKinds<Family>, methods: Family): void {
  for (const [name, run] of Object.entries(methods) as [keyof Family & string, AnyMethod][]) {
    const wasAnnounced = target === ZibObject.prototype && awaitedMethods.delete(name);
    if (!wasAnnounced && Object.hasOwn(target, name)) throw new Error(`The Zib method ${name} is defined twice`);
    if ((storedKeys as readonly string[]).includes(name)) throw new Error(`${name} is a stored field, not a method`);
    const method = kinds.write?.includes(name)
      ? asWrite(name, run)
      : kinds.worker?.includes(name)
        ? asWorkerCall(name, run)
        : run;
    // Not enumerable, so that logging and comparing a Zib sees its fields only.
    Object.defineProperty(target, name, { value: method, configurable: true, writable: true });
  }
}

function asWrite(name: string, run: AnyMethod): AnyMethod {
  return function (...args) {
    return writeGuarantee(`${name}.${this._id}`, () => run.apply(this, args));
  };
}

const workerMethods = new Map<string, AnyMethod>();

/** In the heavy worker: answers the calls that windows make through `heavyWorkerMethods`. */
export async function callWorkerMethod(zib: ZibObject, name: string, args: unknown[]): Promise<unknown> {
  await awaitedMethods.get(name)?.();
  const run = workerMethods.get(name);
  if (!run) throw new Error(`${name} is no Zib method of the heavy worker`);
  return run.apply(zib, args);
}

function asWorkerCall(name: string, run: AnyMethod): AnyMethod {
  workerMethods.set(name, run);
  return async function (...args) {
    return ownsLocalStore ? run.apply(this, args) : heavyWorkerMethods().call(this.owner, this._id, name, args);
  };
}
