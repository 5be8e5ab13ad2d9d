/*
 * Serves uploads, downloads and deletions of files, with a row in storage.objects for each file
 * and its bytes in storage.contents. A call is first matched to its bucket, then handed on by its
 * method. The work on storage.objects runs under the caller's role, and uploads and downloads
 * reset that role before they touch the bytes. What the database refuses is turned into a refusal
 * that carries its real status in the body.
 */
import { type Database, DatabaseError } from './database/database.ts'
import { type Call, json, Refusal, type Reply, readJson, withoutFlood } from './http.ts'
import { asCaller, type Caller, refusalOf } from './rest/rest.ts'

interface Bucket {
  id: string
  public: boolean
  /**
   * Null means no limit. The number may arrive as a string, so it is converted before it is
   * compared.
   */
  file_size_limit: string | number | null
  /**
   * Null lets every type in, while an empty list lets none in.
   */
  allowed_mime_types: string[] | null
}

/** Whatever is wrong, this service answers with 400 and says the status in its body. */
export const refuseFile = (status: number, error: string, message: string) =>
  new Refusal(400, { statusCode: String(status), error, message })
/**
 * `/storage/v1/object/public/a/b/c.png` gives the way `public`, the bucket `a` and the name
 * `b/c.png`: only the name may contain slashes. Without `public` or `authenticated` the way stays
 * undefined, and the caller's rights count just as with `authenticated`.
 */
const PATH = /^\/storage\/v1\/object\/(?:(public|authenticated)\/)?([^/]+)(?:\/(.+))?$/

/**
 * Files in buckets, below `/storage/v1`. Who may do what is said by the policies of `storage.objects`. Their bytes go to the database and
 * back as base64: as bytes, the offline dictionary alone would hold everybody up for ten seconds.
 */
export function createStorage(db: Database) {
  return async function storage(call: Call, caller: Caller): Promise<Reply> {
    const [, way, id = '', name = ''] = PATH.exec(call.path) ?? []
    const text = 'select id, public, file_size_limit, allowed_mime_types from storage.buckets where id = $1'
    // The bucket is looked up without the caller's role, so its limits are known even to callers
    // whom the policies would show nothing.
    const bucket = (await db.transaction([{ text, values: [id] }], true))[0]![0] as unknown as Bucket | undefined
    // A private bucket asked for by the public way gets the same answer as one that doesn't exist.
    if (!bucket || (way === 'public' && !bucket.public)) throw refuseFile(404, 'Bucket not found', 'Bucket not found')
    try {
      // The `await` matters: without it a rejected promise would leave this `try` before the
      // `catch` could translate the error. A null caller makes `read` skip the switch of role.
      if (call.method === 'GET' || call.method === 'HEAD') return await read(call, way === 'public' ? null : caller, id, name)
      if (call.method === 'DELETE') return await remove(call, caller, id, name)
      if (call.method === 'POST') return await write(call, caller, bucket, name)
    } catch (error) {
      // Refusals thrown by the three methods pass through unchanged.
      throw error instanceof DatabaseError ? storageRefusal(error, caller) : error
    }
    throw refuseFile(405, 'Method not allowed', 'Method not allowed')
  }

  async function write(call: Call, caller: Caller, bucket: Bucket, name: string): Promise<Reply> {
    if (!name || name.length > 1024) throw refuseFile(400, 'InvalidKey', `Invalid key: ${name}`)
    // Parameters are dropped, so `text/plain; charset=utf-8` is compared and stored as
    // `text/plain`.
    const type = String(call.headers['content-type'] ?? 'application/octet-stream')
      .split(';')[0]!
      .trim()
    if (bucket.file_size_limit !== null && call.body.length > Number(bucket.file_size_limit)) {
      throw refuseFile(413, 'Payload too large', 'The object exceeded the maximum allowed size')
    }
    if (bucket.allowed_mime_types && !bucket.allowed_mime_types.includes(type)) {
      throw refuseFile(415, 'invalid_mime_type', `mime type ${type} is not supported`)
    }
    const cacheControl = call.headers['cache-control'] ?? 'no-cache'
    const metadata = JSON.stringify({ mimetype: type, size: call.body.length, cacheControl })
    const owner = (caller.claims as { sub?: string }).sub ?? null
    // Without this header, a name that is already taken breaks the unique key, which
    // `storageRefusal` answers as 409.
    const replace = call.headers['x-upsert'] === 'true'
    // The caller's rights are asked here: without them this statement fails, and with it the transaction.
    const object = `insert into storage.objects (bucket_id, name, metadata, owner) values ($1, $2, $3::text::jsonb, $4)
      ${replace ? 'on conflict (bucket_id, name) do update set metadata = excluded.metadata, owner = excluded.owner, updated_at = now()' : ''}
      returning id`
    // The order counts. The insert has to succeed under the caller's role before `reset role` lets
    // the bytes be written with the service's own rights. A replaced object keeps its id, so its
    // bytes are overwritten too. The returned id is taken from the second result, so a statement
    // added before it would shift that index.
    const results = await db.transaction([
      asCaller(caller),
      { text: object, values: [bucket.id, name, metadata, owner] },
      { text: 'reset role' },
      {
        text: `insert into storage.contents (object_id, bytes)
          select id, decode($3::text, 'base64') from storage.objects where bucket_id = $1 and name = $2
          on conflict (object_id) do update set bytes = excluded.bytes`,
        values: [bucket.id, name, call.body.toString('base64')],
      },
    ])
    return json({ Key: `${bucket.id}/${name}`, Id: results[1]![0]!.id })
  }

  /** A public file is everybody's; others are read with the caller's rights. */
  async function read(call: Call, caller: Caller | null, bucket: string, name: string): Promise<Reply> {
    const found = `select id, metadata, updated_at from storage.objects where bucket_id = $1 and name = $2`
    const results = await db.transaction(
      [
        ...(caller ? [asCaller(caller)] : []),
        { text: found, values: [bucket, name] },
        { text: 'reset role' },
        {
          text: `select encode(bytes, 'base64') as bytes from storage.contents
            where object_id in (select id from storage.objects where bucket_id = $1 and name = $2)`,
          values: [bucket, name],
        },
      ],
      true,
    )
    // Counted from the end, because the switch of role is there only for a caller: of four results
    // or of three, the object is always the third from last.
    const object = results.at(-3)![0] as { id: string; metadata: { mimetype: string; cacheControl: string }; updated_at: Date } | undefined
    const content = results.at(-1)![0] as { bytes: string } | undefined
    // The bytes are fetched without the caller's role, so it is the object's row that decides: if
    // the policies hide it, the file counts as not found.
    if (!object || !content) throw refuseFile(404, 'not_found', 'Object not found')
    // Replacing a file keeps its id but renews `updated_at`, so the tag changes with the content.
    const tag = `"${object.id}-${object.updated_at.getTime()}"`
    const headers = {
      'Content-Type': object.metadata.mimetype,
      'Cache-Control': object.metadata.cacheControl,
      ETag: tag,
      // An uploaded file is shown as what it is and never run as a page of ours.
      'X-Content-Type-Options': 'nosniff',
      'Content-Security-Policy': "default-src 'none'; sandbox",
    }
    if (call.headers['if-none-match'] === tag) return { status: 304, headers }
    // PostgreSQL breaks its base64 into lines, and Buffer skips the line breaks.
    return { status: 200, headers, body: Buffer.from(content.bytes, 'base64') }
  }

  /** One file by its address, or those whose names the body lists. */
  async function remove(call: Call, caller: Caller, bucket: string, name: string): Promise<Reply> {
    if (call.body.length === 0 && call.headers['content-type']?.startsWith('application/json')) {
      throw refuseFile(400, 'Bad Request', "Body cannot be empty when content-type is set to 'application/json'")
    }
    // A name in the path wins, and the body is then not parsed.
    const names = name ? [name] : (readJson(withoutFlood(call)) as { prefixes?: unknown } | undefined)?.prefixes
    // Despite the field's name, these are whole names: `a/` does not delete `a/b.png`. An empty
    // list is accepted and deletes nothing.
    if (!Array.isArray(names) || names.length > 1000 || !names.every(text => typeof text === 'string'))
      throw refuseFile(400, 'Error', 'prefixes must be a list of up to 1000 names')
    // The names travel as one JSON value, so the statement has two parameters however many names
    // there are.
    const text = `delete from storage.objects where bucket_id = $1 and name in (select json_array_elements_text($2::text::json)) returning name, bucket_id, id`
    const results = await db.transaction([asCaller(caller), { text, values: [bucket, JSON.stringify(names)] }])
    return name ? json({ message: 'Successfully deleted' }) : json(results[1])
  }
}

/**
 * 23505 is PostgreSQL's code for a broken unique key, 42501 for missing privileges, which includes
 * a row that a policy rejects. Other codes take the status that `refusalOf` finds for them.
 */
function storageRefusal(error: DatabaseError, caller: Caller): Refusal {
  if (error.code === '23505') return refuseFile(409, 'Duplicate', 'The resource already exists')
  if (error.code === '42501') return refuseFile(403, 'Unauthorized', error.message)
  const { status } = refusalOf(error, caller)
  return refuseFile(status, 'Error', error.message)
}
