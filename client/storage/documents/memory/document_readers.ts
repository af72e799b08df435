import { KeyedDependencies } from "#client/runtime/signals/keyed_dependencies.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { getPropertyMatchKeys } from "../nested_fields.ts";

type Dependency = InstanceType<typeof Tracker.Dependency>;

/** Who reads which document of a store, as a whole or only some of its fields. Entries go with their last reader. */
export class DocumentReaders {
  private readonly ofWhole = new KeyedDependencies<string>();
  private readonly ofFields = new Map<string, Map<string, Dependency>>();

  depend(id: string, fields?: Record<string, unknown>): void {
    if (!Tracker.active) return;
    if (!fields) this.ofWhole.depend(id);
    else for (const field of Object.keys(fields)) this.fieldDependency(id, field).depend();
  }

  /** `paths` are what was written, nothing for a document that came whole or went. */
  changed(id: string, paths?: string[]): void {
    this.ofWhole.changed(id);
    const byField = this.ofFields.get(id);
    if (!byField) return;
    if (!paths) for (const dependency of byField.values()) dependency.changed();
    else for (const path of paths) for (const name of path.split(".")) wake(byField, name);
  }

  wholeChanged(id: string, reason?: unknown): void {
    this.ofWhole.changed(id, reason);
  }

  fieldChanged(id: string, field: string): void {
    this.ofFields.get(id)?.get(field)?.changed();
  }

  has(id: string): boolean {
    return this.ofWhole.hasDependents(id) || this.ofFields.has(id);
  }

  private fieldDependency(id: string, field: string): Dependency {
    let byField = this.ofFields.get(id);
    if (!byField) this.ofFields.set(id, (byField = new Map()));
    const existing = byField.get(field);
    if (existing) return existing;
    const dependency = new Tracker.Dependency(() => this.dropField(id, field));
    byField.set(field, dependency);
    return dependency;
  }

  private dropField(id: string, field: string): void {
    const byField = this.ofFields.get(id);
    byField?.delete(field);
    if (byField?.size === 0) this.ofFields.delete(id);
  }
}

/** A path wakes the readers of each of its names: a.b those of the field a, and those of a top-level field b. */
function wake(byField: Map<string, Dependency>, name: string): void {
  for (const match of getPropertyMatchKeys(name)) byField.get(match)?.changed();
}
