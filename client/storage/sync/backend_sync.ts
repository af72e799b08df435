import type { ClientCollection } from "../documents/client_collection.ts";
import { type Database, getOrCreateDatabaseForOwner } from "../documents/database.ts";
import type { ServerSyncModule } from "../documents/server_sync_module.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";
import { TabSyncedSession } from "../worker/tab_synced_session.ts";
import { BackendConnection } from "./backend_connection.ts";
import { DatabaseSync } from "./database_sync.ts";
import { backOnlineEvent, onlineFlag } from "./online.ts";
import { SyncClient } from "./sync_client.ts";

/** Where the local store is owned and a backend is configured: fills the slot `serverSync`. */
export class BackendSync {
  readonly isConfigured = true;
  private readonly connection = new BackendConnection();
  private readonly client = new SyncClient(this.connection);
  private readonly syncsByDatabase = new Map<Database, DatabaseSync>();

  constructor() {
    this.connection.connectedEvent.addListener(() => TabSyncedSession.isBackendConnected.set(true));
    this.connection.lostEvent.addListener(() => {
      TabSyncedSession.isBackendConnected.set(false);
      this.client.connectionWasLost();
    });
    backOnlineEvent.addListener(() => this.restartSync("online"));
    void this.endExchangesWhenOffline();
  }

  createModule(collection: ClientCollection): ServerSyncModule {
    return this.syncOf(collection.database).addCollection(collection);
  }

  /** Opens the knowledge base here too if only a window has it open: nobody else would fetch what is new. */
  openForSync(owner: KnowledgeBaseId): void {
    getOrCreateDatabaseForOwner(owner);
  }

  restartSync(reason: string): void {
    for (const sync of this.syncsByDatabase.values()) sync.restartSync(reason);
  }

  async syncAll(reason: string): Promise<void> {
    await Promise.all([...this.syncsByDatabase.values()].map((sync) => sync.syncAll(true, reason)));
  }

  async haveUnsyncedInformation(owner: KnowledgeBaseId): Promise<boolean> {
    const database = getOrCreateDatabaseForOwner(owner);
    return (await this.syncsByDatabase.get(database)?.haveUnsyncedInformation()) ?? false;
  }

  private syncOf(database: Database): DatabaseSync {
    let sync = this.syncsByDatabase.get(database);
    if (!sync) {
      sync = new DatabaseSync(database, this.client, this.connection);
      this.syncsByDatabase.set(database, sync);
    }
    return sync;
  }

  private async endExchangesWhenOffline(): Promise<void> {
    for (;;) {
      await onlineFlag.waitUntilTrue();
      await onlineFlag.waitUntilFalse();
      this.client.connectionWasLost();
    }
  }
}
