#include "datalog/schema/archive/threads.h"

namespace datalog::archive {
namespace {

// Both fire for COPY too. The second queues each thread once for a statement, however many messages it has.
constexpr char kTriggers[] = R"(
  CREATE OR REPLACE FUNCTION arc_set_thread() RETURNS trigger LANGUAGE plpgsql AS $$
    BEGIN
      NEW.thread_id := %s;
      RETURN NEW;
    END $$;
  CREATE OR REPLACE FUNCTION arc_queue_threads() RETURNS trigger LANGUAGE plpgsql AS $$
    BEGIN
      INSERT INTO maintenance_threads SELECT DISTINCT thread_id FROM inserted;
      RETURN NULL;
    END $$;
  DROP TRIGGER IF EXISTS changedthreads ON arc;
  DROP TRIGGER IF EXISTS changedthreads_queue ON arc;
  CREATE TRIGGER changedthreads BEFORE INSERT ON arc FOR EACH ROW EXECUTE FUNCTION arc_set_thread();
  CREATE TRIGGER changedthreads_queue AFTER INSERT ON arc REFERENCING NEW TABLE AS inserted
    FOR EACH STATEMENT EXECUTE FUNCTION arc_queue_threads())";

}  // namespace

// The first 32 bits of the MD5 of the 44 characters that the messages of a conversation have in common.
std::string ThreadIdOf(std::string_view column) {
  return text::Format("('x' || left(md5(left(coalesce(%s::text, ''), 44)), 8))::bit(32)::integer", column);
}

bool CreateThreadTrigger(const SchemaConnection& database) {
  return database.Expect(database.ExecuteNative(text::Format(kTriggers, ThreadIdOf("NEW.thread_index"))),
                         u"TRC_ChangedThreads failed.");
}

}  // namespace datalog::archive
