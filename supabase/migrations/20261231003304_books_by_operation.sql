-- The assistant makes books whose ids follow from its operations. They have another variant than the first books of accounts, and are anybody's.
alter table public.library_books drop constraint library_books_system_id;
alter table public.library_books add constraint library_books_system_id
  check (id::text !~ '^.{14}5.{4}8' or id = private.library_system_book(owner_id)) not valid;
